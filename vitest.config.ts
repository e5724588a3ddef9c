import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['scripts/**/*.test.js', 'src/**/*.test.{ts,tsx}', 'test/**/*.test.{ts,tsx}'],
    globalSetup: 'test/kit/setupRun.ts',
    // A process for each file would cost more than most files do.
    isolate: false,
    setupFiles: ['test/kit/newModules.ts', 'test/kit/setup.ts'],
    // A passing run prints one line for each file.
    silent: 'passed-only',
    slowTestThreshold: Infinity,
    // A test keeps more than one core busy: it starts a browser, agents' programs and git.
    maxWorkers: process.env.CI ? '40%' : '50%',
    // For a whole walk with real turns on a busy computer. Each wait within it has a limit of its own.
    testTimeout: 180_000,
    expect: { poll: { timeout: 90_000 } },
    // The first that asks for the team server waits for its start.
    hookTimeout: 180_000,
  },
})
