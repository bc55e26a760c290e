import { useEffect, useState } from 'react'

interface PushedSettings<Settings> {
  readonly get: () => Promise<Settings>
  readonly onChange: (listener: (settings: Settings) => void) => () => void
  /** Stands until the host has said something. */
  readonly initial: Settings
}

/** Settings that the host also tells of by itself. What it has told last holds over an answer that comes late. */
export function usePushedSettings<Settings extends object>({ get, onChange, initial }: PushedSettings<Settings>) {
  const [state, setState] = useState<Settings & { readonly loading: boolean }>({ ...initial, loading: true })
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once when shown.
  useEffect(() => {
    let isOver = false
    const take = (settings: Settings) => {
      isOver = true
      setState({ ...settings, loading: false })
    }
    const stop = onChange(take)
    get().then(
      (settings) => !isOver && take(settings),
      () => !isOver && setState((known) => ({ ...known, loading: false })),
    )
    return () => {
      isOver = true
      stop()
    }
  }, [])
  /** Whoever changes them is told of a failure. */
  const accept = async (answer: Promise<Settings>): Promise<void> => {
    const settings = await answer
    setState({ ...settings, loading: false })
  }
  return { state, accept }
}
