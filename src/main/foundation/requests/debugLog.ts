/*
 * Serves one switch that raises the log level to debug and later puts the former level back. That
 * level is held in memory between the two requests.
 */
import { settingsChannels } from '@marnu/maker-shared/channels'
import { requireBoolean } from '../arguments'
import { createLogger, getLogLevel, type LogLevel, setCcDebugTailingEnabled, setLogLevel } from '../logger'
import type { Router } from '../router'

/** The user's switch for detailed logs, to look into a fault. Agents that start from then on tell more, too. */
export function registerDebugLog(router: Pick<Router, 'handle'>): () => void {
  const log = createLogger('debug-log')
  let levelBefore: LogLevel | undefined
  return router.handle(settingsChannels.ccSetDebugNet, (_caller, enabled) => {
    const isOn = requireBoolean(enabled, 'enabled')
    const level = getLogLevel()
    // A second "on" must not store "debug" as the level to return to. If the level was debug from
    // the start, "off" leaves it there.
    if (isOn && level !== 'debug') {
      levelBefore = level
      setLogLevel('debug')
      log.info(`bumped main/maker logger ${level} → debug`)
    } else if (!isOn && levelBefore) {
      setLogLevel(levelBefore)
      log.info(`restored main/maker logger → ${levelBefore}`)
      levelBefore = undefined
    }
    setCcDebugTailingEnabled(isOn)
    log.info(`set ${isOn ? 'on' : 'off'} via renderer`)
    return { ok: true as const }
  })
}
