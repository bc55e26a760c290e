import { Component, type ErrorInfo, type ReactNode } from 'react'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { type Crash, CrashView, toCrash } from './CrashView'
import { resolveWindowEntry } from './windowEntry'

interface State {
  readonly crash?: Crash
}

/** The last catch: what fails above the router ends in the full-screen crash view until the page is loaded anew. */
export class TopLevelErrorBoundary extends Component<{ readonly children: ReactNode }, State> {
  override state: State = {}

  static getDerivedStateFromError(failure: unknown): State {
    return { crash: toCrash(failure) }
  }

  override componentDidCatch(failure: unknown, { componentStack }: ErrorInfo): void {
    createPageLogger('renderer/entry').error('top-level render crashed (above RouterProvider)', {
      ...toCrash(failure),
      ...(componentStack ? { componentStack } : {}),
      ...resolveWindowEntry(window.location.href, hostBridge.appVersion),
    })
  }

  override render(): ReactNode {
    return this.state.crash ? <CrashView crash={this.state.crash} /> : this.props.children
  }
}
