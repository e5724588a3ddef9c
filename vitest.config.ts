import { defineConfig } from 'vitest/config'
import { PATIENCE_MS } from './scripts/testPatience.js'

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
    // Ends what hangs. A test may be slow on a busy computer, and each wait within it has a limit of its own.
    testTimeout: 1_200_000,
    expect: { poll: { timeout: PATIENCE_MS } },
    // The first that asks for the team server waits for its start.
    hookTimeout: 180_000,
  },
})
