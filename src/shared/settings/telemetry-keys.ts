export const telemetryKeys = [
  'enabled',
  'host',
  'public_key_env',
  'secret_key_env',
  'send_prompts',
  'redact_tool_output',
  'max_output_chars',
  'identity',
] as const;
export type TelemetryKey = (typeof telemetryKeys)[number];

/** Where a telemetry setting stands in a settings file. */
export function telemetryKeyPath(key: TelemetryKey): string[] {
  return key === 'enabled' ? ['telemetry', key] : ['telemetry', 'langfuse', key];
}
