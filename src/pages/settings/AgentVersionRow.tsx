import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { AgentBinaryVersion } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { hostBridge } from '../host'
import { agentStore, useAgent } from '../stores/agents'
import { describeFailure, useText } from '../texts'
import { Button } from '../ui/Button'
import { notices } from '../ui/notices'
import { SettingRow } from '../ui/SettingRow'

/** The version of an agent that runs on this computer, and a newer one when there is one. */
export function AgentVersionRow({ agent }: { readonly agent: AgentKind }) {
  const t = useText()
  const { status } = useAgent(agent)
  const [found, setFound] = useState<AgentBinaryVersion>()
  const [isFetching, setIsFetching] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version asks anew.
  useEffect(() => {
    hostBridge.maker.agent
      .binaryVersion(agent, { checkLatest: true })
      .then(setFound, (failure: unknown) => notices.error(describeFailure(failure)))
  }, [agent, status?.version])
  if (!found) return null

  const { version, latestVersion, updateAvailable, error } = found
  const isMissing = error === 'binary_not_ready'
  const hint = isMissing
    ? t('settings.agents.versionMissing')
    : updateAvailable
      ? t('settings.agents.versionOlder', { version: latestVersion ?? '' })
      : t('settings.agents.versionNewest')
  const fetch = async () => {
    setIsFetching(true)
    try {
      await agentStore.install(agent)
    } catch (failure) {
      notices.error(describeFailure(failure))
    }
    setIsFetching(false)
  }
  return (
    <SettingRow
      label={t('settings.agents.version')}
      hint={hint}
      error={status?.error ?? (isMissing ? undefined : error)}
    >
      {() =>
        isMissing || updateAvailable ? (
          <Button busy={isFetching} onClick={fetch}>
            {isFetching && status?.downloadPercent
              ? `${status.downloadPercent}%`
              : t(isMissing ? 'settings.agents.install' : 'settings.agents.update')}
          </Button>
        ) : (
          <span data-selectable>{version}</span>
        )
      }
    </SettingRow>
  )
}
