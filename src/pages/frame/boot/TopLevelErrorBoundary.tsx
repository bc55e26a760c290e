import { Component, type ErrorInfo, type ReactNode } from 'react'
import { CrashView } from '../../common/CrashView'
import { NEW_SESSION_PATH } from '../../common/places'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { resolveWindowEntry } from './windowEntry'

interface State {
  readonly crash: { readonly failure: unknown } | null
}

/** The last catch: what fails above the router ends in the full-screen crash view until the page is loaded anew. */
export class TopLevelErrorBoundary extends Component<{ readonly children: ReactNode }, State> {
  override state: State = { crash: null }

  static getDerivedStateFromError(failure: unknown): State {
    return { crash: { failure } }
  }

  override componentDidCatch(failure: unknown, { componentStack }: ErrorInfo): void {
    const { message, stack } = failure instanceof Error ? failure : { message: String(failure), stack: undefined }
    createPageLogger('renderer/entry').error('top-level render crashed (above RouterProvider)', {
      message,
      ...(stack ? { stack } : {}),
      ...(componentStack ? { componentStack } : {}),
      ...resolveWindowEntry(window.location.href, hostBridge.appVersion),
    })
  }

  override render(): ReactNode {
    const { crash } = this.state
    return crash ? <CrashView failure={crash.failure} onLeave={startAnew} /> : this.props.children
  }
}

/** The address that was open may be what fails. */
function startAnew(): void {
  window.location.hash = `#${NEW_SESSION_PATH}`
  window.location.reload()
}
