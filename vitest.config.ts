import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['src/**/*.test.ts', 'practice/**/*.test.ts'],
    environment: 'node',
    testTimeout: 20_000,
  },
});
