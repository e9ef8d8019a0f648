/** Under which names the Issue commands report their checks. */
export const workflowValidatorNames = {
  bodyFields: 'body-fields',
  number: 'issue-number',
  read: 'platform-read',
  ownership: 'ownership',
  freshness: 'freshness',
  lifecycle: 'issue-lifecycle',
  revision: 'issue-revision',
  plan: 'plan',
} as const;
