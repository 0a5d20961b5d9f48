import { defineConfig } from 'vitest/config';

/** They take long, and most of a computer. */
const REAL = ['{app,dev}/**/*.real.test.ts'];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['app/**/*.test.ts', 'dev/**/*.test.ts'],
          exclude: REAL,
          globalSetup: 'dev/scripts/test-folder.ts',
          testTimeout: 10_000,
        },
      },
      {
        test: {
          // With the real speech libraries and sound servers.
          name: 'real',
          include: REAL,
          globalSetup: 'dev/scripts/test-folder.ts',
          // Some watch times, which a machine busy with something else can miss once.
          retry: 1,
          testTimeout: 60_000,
          maxWorkers: 4,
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
