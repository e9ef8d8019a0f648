export const bugKinds = ['bug', 'improvement'] as const;
export const bugProducts = ['oru-windows'] as const;
/** 1 MiB in base64. */
export const bugImageBase64Max = 1_398_104;
