/*
 * Shows which version of an agent is installed, with a button to install it when it is missing or
 * to update it when it is behind. On mount the host is asked twice, first for what it knows
 * without looking for a newer version and then with that look, so the row fills in two steps. A
 * change of the version in the agent's status starts both questions again, so the row follows an
 * install. The refresh button asks once more, past the cache.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { AgentBinaryVersion } from '@marnu/maker-shared/channels'
import { RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { showFailure, tellFailure } from '../common/tellFailure'
import { hostBridge } from '../host'
import { agentStore, useAgent } from '../stores/agents'
import { useText } from '../texts'
import { Button } from '../ui/Button'
import { IconButton } from '../ui/IconButton'
import { SettingRow } from '../ui/SettingRow'

/** The version of an agent that runs on this computer, and a newer one when there is one. */
export function AgentVersionRow({ agent, label }: { readonly agent: AgentKind; readonly label?: string }) {
  const t = useText()
  const { status } = useAgent(agent)
  const [found, setFound] = useState<AgentBinaryVersion>()
  const [isFetching, setIsFetching] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version asks anew.
  useEffect(() => {
    // Cleared by the cleanup, so that a late answer for a former agent or version can't overwrite
    // the current one.
    let isShown = true
    const read = async () => {
      // To look for a newer one can take a while.
      for (const checkLatest of [false, true]) {
        // The first pass bypasses the cache and the second may use it. Since each is awaited in
        // turn, the fuller answer is the one that stays.
        const answer = await hostBridge.maker.agent.binaryVersion(agent, { checkLatest, bypassCache: !checkLatest })
        if (isShown) setFound(answer)
      }
    }
    read().catch(showFailure)
    return () => {
      isShown = false
    }
  }, [agent, status?.version])

  const { version, updateAvailable, error } = found ?? {}
  // A missing binary is a state the user can change, so it turns the button into an install button
  // and is kept out of the row's error.
  const isMissing = error === 'binary_not_ready'
  const look = () =>
    tellFailure(async () => {
      // Without an answer, the hint goes back to versionChecking for as long as the host takes.
      setFound(undefined)
      setFound(await hostBridge.maker.agent.binaryVersion(agent, { checkLatest: true, bypassCache: true }))
    })
  const fetch = async () => {
    setIsFetching(true)
    await tellFailure(() => agentStore.install(agent))
    setIsFetching(false)
  }
  const lookAgain = (
    <IconButton label={t('settings.agents.checkVersion')} icon={<RefreshCw size={14} />} onClick={() => void look()} />
  )
  // While fetching, a percentage of 0 counts as none, so the button keeps its words until there is
  // progress to show.
  return (
    <SettingRow
      label={label ?? t('settings.agents.version')}
      hint={t(`settings.agents.${hintFor(found)}`, { version: found?.latestVersion ?? '' })}
      actions={lookAgain}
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

/**
 * The order of the tests matters. A missing binary comes before all comparisons, and without a
 * latestVersion there is nothing to compare with, so the hint stays at checking. Only then do
 * updateAvailable and a failed check decide between older, unchecked and newest.
 */
function hintFor(found: AgentBinaryVersion | undefined) {
  if (!found) return 'versionChecking'
  const { error, latestVersion, latestCheckFailed, updateAvailable } = found
  if (error === 'binary_not_ready') return 'versionMissing'
  if (!latestVersion) return 'versionChecking'
  if (updateAvailable) return 'versionOlder'
  return latestCheckFailed ? 'versionUnchecked' : 'versionNewest'
}
