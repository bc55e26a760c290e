import { Component, type ErrorInfo, type ReactNode, useState } from 'react'
import { createPageLogger } from '../log'
import { useText } from '../texts'
import { Button } from '../ui/Button'
import styles from './ContentBoundary.module.css'

interface ContentBoundaryProps {
  /** What stands in it, for the log. */
  readonly name: string
  /** When this changes, it is drawn anew. */
  readonly content?: unknown
  readonly fallback: (tryAgain: () => void) => ReactNode
  readonly children: ReactNode
}

interface ContentBoundaryState {
  readonly hasFailed: boolean
  readonly content: unknown
}

/** Keeps a fault where it is: what can't be drawn takes nothing else along. */
export class ContentBoundary extends Component<ContentBoundaryProps, ContentBoundaryState> {
  override state: ContentBoundaryState = { hasFailed: false, content: this.props.content }
  #isLogged = false

  static getDerivedStateFromError = (): Partial<ContentBoundaryState> => ({ hasFailed: true })

  static getDerivedStateFromProps({ content }: ContentBoundaryProps, state: ContentBoundaryState) {
    return content === state.content ? null : { hasFailed: false, content }
  }

  override componentDidCatch(failure: unknown, { componentStack }: ErrorInfo): void {
    // A text that grows fails again with each word.
    if (this.#isLogged) return
    this.#isLogged = true
    createPageLogger('renderer/chat').error(`${this.props.name} could not be drawn:`, failure, componentStack)
  }

  override render(): ReactNode {
    return this.state.hasFailed ? this.props.fallback(() => this.setState({ hasFailed: false })) : this.props.children
  }
}

const MAX_SHOWN = 200_000

/** Stands where a message could not be drawn; its words are still there to read. */
export function UndrawnMessage({ text }: { readonly text: string }) {
  const t = useText()
  const [isOpen, setOpen] = useState(false)
  if (isOpen) return <PlainWords text={text} />
  return (
    <div className={styles.fault}>
      <p>{t('chat.fault.message')}</p>
      {text && (
        <Button size="small" onClick={() => setOpen(true)}>
          {t('chat.fault.showAsText')}
        </Button>
      )}
    </div>
  )
}

export function PlainWords({ text }: { readonly text: string }) {
  return (
    <div className={styles.words} data-selectable>
      {text.slice(0, MAX_SHOWN)}
    </div>
  )
}

/** A part of the session's view with a fault of its own. */
export function Pane({ name, children }: { readonly name: string; readonly children: ReactNode }) {
  return (
    <ContentBoundary name={name} fallback={(tryAgain) => <UndrawnPane onRetry={tryAgain} />}>
      {children}
    </ContentBoundary>
  )
}

function UndrawnPane({ onRetry }: { readonly onRetry: () => void }) {
  const t = useText()
  return (
    <div className={styles.fault} role="alert">
      <p>{t('chat.fault.pane')}</p>
      <Button size="small" onClick={onRetry}>
        {t('chat.error.retry')}
      </Button>
    </div>
  )
}
