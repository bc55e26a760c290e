import { quoteForShell } from '@marnu/maker-shared/shellQuotes'

/** Names the session that a program run by an agent belongs to. */
export const INPUT_HANDOFF_ROUTE_ENV = 'MARNU_INPUT_ROUTE'
export const ROUTE_HEADER = 'x-marnu-input-route'
export const PID_HEADER = 'x-marnu-input-pid'

/** A script that asks the owner for the password that a program run by an agent needs, and prints it. */
export function askpassHelperScript(socketPath: string): string {
  return `${[
    '#!/bin/sh',
    '# Marnu input handoff: asks the owner for the password this program needs.',
    `sock=${quoteForShell(socketPath, false)}`,
    `route="\${${INPUT_HANDOFF_ROUTE_ENV}:-}"`,
    '[ -n "$route" ] && [ -S "$sock" ] || exit 1',
    'curl=/usr/bin/curl',
    '[ -x "$curl" ] || exit 1',
    `exec "$curl" -sSfN --max-time 3700 --unix-socket "$sock" -H "${ROUTE_HEADER}: $route" -H "${PID_HEADER}: $$" --data-urlencode "prompt=$1" http://localhost/askpass`,
  ].join('\n')}\n`
}
