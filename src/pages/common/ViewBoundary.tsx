import { Component, type ReactNode } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { useText } from '../texts'
import { Button } from '../ui/Button'
import { EmptyState } from '../ui/EmptyState'
import { CrashView } from './CrashView'
import { NEW_SESSION_PATH } from './places'

interface ViewBoundaryProps {
  /** For a part beside the main view: it offers no way out, only another try. */
  readonly compact?: boolean
  readonly children: ReactNode
}

/** Keeps a crash to the view in which it happened, until the user goes on to another place. */
export function ViewBoundary({ compact = false, children }: ViewBoundaryProps) {
  const t = useText()
  const navigate = useNavigate()
  const { key } = useLocation()
  return (
    <Boundary
      place={key}
      fallback={(failure, retry) =>
        compact ? (
          <EmptyState compact title={t('crash.title')} actions={<Button onClick={retry}>{t('crash.retry')}</Button>} />
        ) : (
          <CrashView failure={failure} onLeave={() => void navigate(NEW_SESSION_PATH)} />
        )
      }
    >
      {children}
    </Boundary>
  )
}

interface BoundaryProps {
  readonly place: string
  readonly fallback: (failure: unknown, retry: () => void) => ReactNode
  readonly children: ReactNode
}

interface State {
  readonly crash: { readonly failure: unknown } | null
}

/** What it catches is written to the log by the root of the page. */
class Boundary extends Component<BoundaryProps, State> {
  override state: State = { crash: null }

  static getDerivedStateFromError(failure: unknown): State {
    return { crash: { failure } }
  }

  override componentDidUpdate({ place }: BoundaryProps, { crash }: State): void {
    if (crash && place !== this.props.place) this.#retry()
  }

  readonly #retry = () => this.setState({ crash: null })

  override render(): ReactNode {
    const { crash } = this.state
    return crash ? this.props.fallback(crash.failure, this.#retry) : this.props.children
  }
}
