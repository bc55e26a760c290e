import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { createContext, type ReactNode, useMemo, useState } from 'react'
import { RewindDialog } from './RewindDialog'

export interface HistoryPlace {
  readonly sessionId: string
  /** Asks whether to go back to before this message of the user. */
  readonly goBackTo: (message: SessionMessage) => void
  readonly focusText: () => void
}

/** Without one the conversation is only read. */
export const HistoryContext = createContext<HistoryPlace | undefined>(undefined)

interface HistoryProviderProps {
  readonly sessionId: string
  /** Where the user goes on writing. */
  readonly focusText: () => void
  readonly children: ReactNode
}

/** Lets the messages below it take the user back in the conversation of this session. */
export function HistoryProvider({ sessionId, focusText, children }: HistoryProviderProps) {
  const [target, setTarget] = useState<SessionMessage>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: it reads what is there when it is called, and every message hears of a new value.
  const place = useMemo(() => ({ sessionId, goBackTo: setTarget, focusText }), [sessionId])
  return (
    <HistoryContext value={place}>
      {children}
      {/* Beside the messages: a row that leaves the view must not take the question along. */}
      {target && (
        <RewindDialog
          sessionId={sessionId}
          message={target}
          onClosed={() => setTarget(undefined)}
          onDone={() => {
            setTarget(undefined)
            focusText()
          }}
        />
      )}
    </HistoryContext>
  )
}
