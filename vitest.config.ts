import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['src/**/*.test.{ts,tsx}', 'packages/**/*.test.ts', 'scripts/**/*.test.{ts,mjs}'],
    testTimeout: 20_000,
    pool: 'forks',
  },
})
