/*
 * Shows a label and a bar that follows the host's progress reports for as long as it is mounted.
 */
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import styles from './sessionFiles.module.css'

/** How far the host is with a session file. */
export function FileProgress({ label }: { readonly label: string }) {
  const [part, setPart] = useState(0)
  // What onProgress returns becomes the cleanup of the effect.
  useEffect(() => hostBridge.localDb.sessionShare.onProgress(setPart), [])
  return (
    <div className={styles.progress}>
      <p role="status">{label}</p>
      <progress aria-label={label} value={part} />
    </div>
  )
}
