import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['e2e/**/*.e2e.ts'],
    globalSetup: ['e2e/support/cleanUp.ts'],
    testTimeout: 90_000,
    hookTimeout: 60_000,
    // As long as everything else that is waited for.
    expect: { poll: { timeout: 25_000 } },
    pool: 'forks',
    // Each test starts a whole app with its own browser.
    maxWorkers: 3,
  },
})
