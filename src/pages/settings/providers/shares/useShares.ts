import type { ProviderShareCommand } from '@marnu/maker-shared/channels'
import { tellFailure } from '../../../common/tellFailure'
import { useHostAnswer } from '../../../common/useHostAnswer'
import { hostBridge } from '../../../host'

const { providerShare } = hostBridge

const askForShares = () => providerShare.command({ action: 'list' })

/** What others and the user share, as it is now. The host knows none without an account. */
export const useShares = () => useHostAnswer(askForShares, onChanged).answer

function onChanged(listener: () => void): () => void {
  const stops = [providerShare.onOwnedChanged(listener), providerShare.onReceivedChanged(listener)]
  return () => {
    for (const stop of stops) stop()
  }
}

export const changeShares = (command: ProviderShareCommand): Promise<void> =>
  tellFailure(() => providerShare.command(command))
