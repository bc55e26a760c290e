export type RuvexLog = ReturnType<typeof createConsoleLogger>

/** Says what it does only where the deployment wants to see it. */
export function createConsoleLogger(showLog: boolean) {
  const at =
    (level: 'log' | 'warn' | 'error') =>
    (first: unknown, ...more: readonly unknown[]) => {
      if (!showLog) return
      try {
        console[level](JSON.stringify(first, null, 2), ...more)
      } catch {
        console.log(first)
      }
    }
  return { log: at('log'), warning: at('warn'), error: at('error') }
}
