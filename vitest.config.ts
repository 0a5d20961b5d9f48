import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['app/**/*.test.ts', 'dev/**/*.test.ts'],
          globalSetup: 'dev/scripts/test-folder.ts',
          testTimeout: 10_000,
        },
      },
      {
        test: {
          name: 'e2e',
          include: ['dev/e2e/**/*.e2e.ts'],
          // Some watch times, which a machine busy with something else can miss once.
          retry: 1,
          testTimeout: 90_000,
          hookTimeout: 90_000,
          // Each file has a desktop, a bus and a sound server of its own.
          maxWorkers: 3,
        },
      },
    ],
  },
});
