/*
 * Shows the main view of the plug-in that the route's ghostKey names, labelled with the view's
 * title. The key on the frame makes another plug-in start afresh, with its own claim to the focus.
 */
import { useParams } from 'react-router'
import { visibleText } from '../../common/visibleText'
import { ghostPages } from '../../stores/ghostPages'
import { useStore } from '../../ui/useStore'
import { GhostFrame } from './GhostFrame'
import styles from './ghosts.module.css'

/** A plug-in's own view, in place of the conversations. */
export function GhostMainView() {
  const { ghostKey = '' } = useParams()
  const view = useStore(ghostPages, (pages) => pages?.find(({ key }) => key === ghostKey)?.mainView)
  return (
    <main className={styles.page} aria-label={visibleText(view?.title ?? '')}>
      <GhostFrame key={ghostKey} ghostKey={ghostKey} page="mainView" takesFocus />
    </main>
  )
}
