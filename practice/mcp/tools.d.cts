declare const tools: {
  answer(method: string, params?: { [name: string]: unknown }): object | undefined;
};
export = tools;
