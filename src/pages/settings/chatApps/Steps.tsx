import styles from './chatApps.module.css'

/** What the user does elsewhere first, one step a line. */
export function Steps({ text }: { readonly text: string }) {
  return (
    <ol className={styles.steps}>
      {text.split('\n').map((step) => (
        <li key={step}>{step}</li>
      ))}
    </ol>
  )
}
