import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    // On a machine that others use too, a browser can miss its moment once. The report names what was tried again.
    retry: process.env.CI ? 1 : 0,
    expect: { poll: { timeout: 10_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['src/**/*.test.ts', 'practice/**/*.test.ts'],
          testTimeout: 60_000,
        },
      },
      {
        extends: true,
        test: {
          // The page alone, in a browser of its own.
          name: 'page',
          include: ['tests/page-harness/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          // Each browser keeps more than one processor busy.
          maxWorkers: Math.max(1, Math.floor(availableParallelism() / 3)),
          sequence: { groupOrder: 1 },
        },
      },
      {
        extends: true,
        test: {
          // The built application, driven through its window.
          name: 'window',
          include: ['tests/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          fileParallelism: false,
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
});
