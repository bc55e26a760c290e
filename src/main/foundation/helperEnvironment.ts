const PASSED_VARIABLES = ['PATH', 'SystemRoot', 'WINDIR', 'TMPDIR', 'TEMP', 'TMP', 'LANG', 'LC_ALL']

/** For a helper that gets nothing of the user's environment but what every process needs. */
export const helperEnvironment = (): Record<string, string> =>
  Object.fromEntries(PASSED_VARIABLES.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : [])))
