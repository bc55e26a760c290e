import { Kbd } from '../../../ui/Kbd'
import styles from './PredictedPrompt.module.css'

/** Stands in the empty composer, with the key that takes it. */
export function PredictedPrompt({ text }: { readonly text: string }) {
  return (
    <span className={styles.prompt}>
      <span>{text}</span>
      <Kbd keys={['Tab']} />
    </span>
  )
}
