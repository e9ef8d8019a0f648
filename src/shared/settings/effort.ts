/** How hard a model thinks. */
export const effortLevels = ['low', 'medium', 'high'] as const;
export type Effort = (typeof effortLevels)[number];
