import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['src/**/*.test.{ts,tsx}', 'packages/**/*.test.ts', 'scripts/**/*.test.{ts,mjs}'],
    // Many start agents, browsers or git, all at once.
    testTimeout: 40_000,
    // As with the end-to-end tests.
    retry: process.env.CI ? 1 : 0,
    pool: 'forks',
  },
})
