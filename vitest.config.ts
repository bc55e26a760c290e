import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['src/**/*.test.{ts,tsx}', 'packages/**/*.test.ts', 'scripts/**/*.test.{ts,mjs}'],
    // Many start agents, browsers or git, all at once.
    testTimeout: 40_000,
    pool: 'forks',
  },
})
