import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ProviderView } from '@marnu/maker-shared/channels'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { useEffect, useMemo, useState } from 'react'
import { bridgeOfDevice, linkedDevices } from '../../host'
import { createPageLogger } from '../../log'
import { useStore } from '../../ui/useStore'
import type { ModelComputer } from './modelRows'

/** What another computer can run for this one. */
export interface ModelsOfComputer {
  readonly computer: ModelComputer
  readonly agents: readonly AgentKind[]
  readonly providers: readonly ProviderView[]
  /** Which of its models the user wants to see there. */
  readonly visibility: Readonly<Record<string, boolean>>
}

const log = createPageLogger('renderer/models-elsewhere')

/**
 * Asks each computer of the account that can be reached and lets this one work there, anew with each visit. One that has
 * gone since keeps its place: what the user has chosen there doesn't turn into something else.
 */
export function useModelsElsewhere(visit: string, isWanted: boolean): readonly ModelsOfComputer[] {
  const computers = useStore(linkedDevices, (state) => state.computers)
  const [known, setKnown] = useState<ReadonlyMap<string, Omit<ModelsOfComputer, 'computer'>>>(new Map())
  const online = computers.flatMap(({ deviceId, isOnline }) => (isOnline && isWanted ? deviceId : [])).join('\n')
  // biome-ignore lint/correctness/useExhaustiveDependencies: each visit asks.
  useEffect(() => {
    let isOver = false
    const ask = async (deviceId: string) => {
      const { maker } = bridgeOfDevice(deviceId)
      const [agents, { providers, modelVisibilityOverrides: visibility = {} }] = await Promise.all([
        maker.listAvailableAgents(),
        maker.listProviders(),
      ])
      // The account's own models are the same everywhere.
      const own = providers.filter(({ id }) => id !== GATEWAY_PROVIDER_ID)
      if (!isOver) setKnown((before) => new Map(before).set(deviceId, { agents, providers: own, visibility }))
    }
    for (const deviceId of online.split('\n').filter(Boolean)) {
      ask(deviceId).catch((failure: unknown) => log.warn('the models of another computer are not known', failure))
    }
    return () => {
      isOver = true
    }
  }, [online, visit])
  return useMemo(
    () =>
      computers.flatMap(({ deviceId, name }) => {
        const models = isWanted ? known.get(deviceId) : undefined
        return models ? { computer: { deviceId, name }, ...models } : []
      }),
    [computers, known, isWanted],
  )
}
