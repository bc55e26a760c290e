import { useEffect, useState } from 'react'
import { describeFailure } from '../texts'
import { notices } from '../ui/notices'

/** The settings as the host last told them, with a way to take over its answer to a change. */
export function useSettingsGroup<Settings>({ get }: { readonly get: () => Promise<Settings> }) {
  const [settings, setSettings] = useState<Settings>()
  /** False when the host refused. */
  const accept = async (answer: Promise<Settings>): Promise<boolean> => {
    try {
      setSettings(await answer)
      return true
    } catch (failure) {
      notices.error(describeFailure(failure))
      return false
    }
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once when shown.
  useEffect(() => void accept(get()), [])
  return { settings, accept }
}
