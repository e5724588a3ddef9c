import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['scripts/**/*.test.js', 'src/**/*.test.{ts,tsx}', 'test/**/*.test.{ts,tsx}'],
    globalSetup: 'test/kit/setupRun.ts',
    setupFiles: 'test/kit/setup.ts',
    // A passing run prints one line for each file.
    silent: 'passed-only',
    slowTestThreshold: Infinity,
    testTimeout: 60_000,
    expect: { poll: { timeout: 30_000 } },
    hookTimeout: 60_000,
  },
})
