import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { AGENT_KINDS, type AgentKind, isAgentKind } from '@marnu/maker-shared/agentKinds'
import { errorCode, errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'

// Asks the next start of the app to look whether its agents are up to date.

const MARKER_FILE = 'agent-binary-update-check.json'

/** Leaves the request. The answer takes it back, unless another one has come since. */
export function writeStartupBinaryUpdateMarker(
  directory: string,
  appVersion: string,
  kinds?: readonly AgentKind[],
): (() => void) | undefined {
  const log = createLogger('agent-binaries')
  const file = path.join(directory, MARKER_FILE)
  const text = JSON.stringify({ version: appVersion, ...(kinds && { kinds }), token: randomUUID() })
  try {
    fs.mkdirSync(directory, { recursive: true })
    fs.writeFileSync(file, text, { mode: 0o600 })
  } catch (error) {
    log.warn('Could not record the binary update check for the next startup', { error: errorText(error) })
    return undefined
  }
  return () => {
    try {
      if (fs.readFileSync(file, 'utf8') === text) fs.unlinkSync(file)
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return
      log.warn('Could not clear the cancelled startup binary update check', { error: errorText(error) })
    }
  }
}

/** Takes the request away and answers which agents to check: none, unless this very version of the app left it. */
export function consumeStartupBinaryUpdateMarker(directory: string, appVersion: string): readonly AgentKind[] {
  const file = path.join(directory, MARKER_FILE)
  try {
    const text = fs.readFileSync(file, 'utf8')
    fs.unlinkSync(file)
    const marker: { version?: unknown; kinds?: unknown } | null = JSON.parse(text)
    if (marker?.version !== appVersion) return []
    if (marker.kinds === undefined) return AGENT_KINDS
    return Array.isArray(marker.kinds) && marker.kinds.every(isAgentKind) ? marker.kinds : []
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') {
      createLogger('agent-binaries').warn('Could not consume the startup binary update check', {
        error: errorText(error),
      })
    }
    return []
  }
}
