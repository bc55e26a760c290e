import fs from 'node:fs'
import { errorText } from '../errorCode'
import { createLogger } from '../logger'
import { membersOf, oneOfOr } from './values'

export interface LspModeSettings {
  readonly mode: 'auto' | 'off'
}

const DEFAULTS: LspModeSettings = { mode: 'auto' }

/** Read once for the life of the process. A file whose content is broken is deleted. */
export function createLspModeReader(file: string): () => LspModeSettings {
  let cached: LspModeSettings | undefined
  return () => {
    cached ??= readLspModeSettings(file)
    return cached
  }
}

function readLspModeSettings(file: string): LspModeSettings {
  const log = createLogger('settings')
  let text: string | undefined
  try {
    if (!fs.existsSync(file)) return DEFAULTS
    text = fs.readFileSync(file, 'utf8')
    const settings: LspModeSettings = {
      mode: oneOfOr(membersOf(JSON.parse(text)).mode, ['auto', 'off'], DEFAULTS.mode),
    }
    log.info('lsp mode settings loaded', { settings, path: file })
    return settings
  } catch (error) {
    log.warn('lsp-mode-settings.json read failed → falling back to defaults', { error: errorText(error), path: file })
    if (text !== undefined) removeBrokenFile(file)
    return DEFAULTS
  }
}

function removeBrokenFile(file: string): void {
  try {
    fs.rmSync(file, { force: true })
  } catch {
    // The next start finds it again and reads the defaults again.
  }
}
