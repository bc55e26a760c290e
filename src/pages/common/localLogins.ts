/*
 * Lists the command line logins known to the app and looks up which of them the host finds on this
 * computer. The scan runs on mounting and with each focus of the window, and a caller can start
 * one itself through the returned scan.
 */
import type { LocalCliRow } from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useState } from 'react'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'

const log = createPageLogger('renderer/providers')

/** The logins that an agent's own command line keeps. */
export const LOCAL_LOGINS = [
  {
    providerId: 'anthropic',
    cli: 'claude-cli',
    command: 'claude',
    name: 'Claude',
    program: 'Claude Code',
    hasCode: false,
  },
  {
    providerId: 'openai',
    cli: 'codex-cli',
    command: 'codex login',
    name: 'ChatGPT',
    program: 'Codex',
    hasCode: true,
  },
] as const
export type LocalLogin = (typeof LOCAL_LOGINS)[number]

/** Those that this computer has; looked up again when the user comes back. */
export function useLocalLogins() {
  // Undefined until the first scan has ended, which tells "not known yet" from "none found".
  const [rows, setRows] = useState<readonly LocalCliRow[]>()
  const scan = useCallback(async () => {
    try {
      setRows(await hostBridge.maker.scanLocalClis())
    } catch (failure) {
      log.warn('the scan for local logins failed', failure)
      // A failed first scan gives an empty list, so nobody waits forever; a later failure keeps
      // the rows already known.
      setRows((known) => known ?? [])
    }
  }, [])
  useEffect(() => {
    void scan()
    window.addEventListener('focus', scan)
    return () => window.removeEventListener('focus', scan)
  }, [scan])
  return { rows, scan }
}
