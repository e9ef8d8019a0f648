/** A name that GitLab takes for a project or a group, and for its part of the address. */
export function isProjectName(text: string): boolean {
  return /^[A-Za-z0-9][A-Za-z0-9._-]{0,99}$/.test(text) && !/\.(git|atom)$/.test(text);
}

export function isAgentIdCode(text: string): boolean {
  return /^[A-Z0-9]{4}$/.test(text);
}
