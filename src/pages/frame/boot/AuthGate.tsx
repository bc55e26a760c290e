import { type ReactNode, useEffect } from 'react'
import { createPageLogger } from '../../log'
import { appSession } from '../../stores/appSession'
import { useStore } from '../../ui/useStore'

/** Keeps the frame back until it is known who uses the app. */
export function AuthGate({ children }: { readonly children: ReactNode }) {
  const isOpen = useStore(appSession, (session) => !session.isInitializing && session.canEnterApp)
  useEffect(() => {
    if (isOpen) signalAppEntered()
  }, [isOpen])
  return isOpen && children
}

function signalAppEntered(): void {
  createPageLogger('renderer/entry').info(`app entered after ${Math.round(performance.now())} ms`)
}
