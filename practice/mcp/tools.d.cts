/**
 * Types the CommonJS helpers so that TypeScript code can import them.
 */
declare const tools: {
  answer(method: string, params?: { [name: string]: unknown }): object | undefined;
  nonsense(id: number): string[];
};
export = tools;
