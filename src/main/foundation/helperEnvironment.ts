const PASSED_VARIABLES = ['PATH', 'SystemRoot', 'WINDIR', 'TMPDIR', 'TEMP', 'TMP', 'LANG', 'LC_ALL']

/** For a helper that gets nothing of the user's environment but what every process needs, and what it needs itself. */
export const helperEnvironment = (...more: readonly string[]): Record<string, string> =>
  Object.fromEntries(
    [...PASSED_VARIABLES, ...more].flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : [])),
  )
