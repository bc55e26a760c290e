import { ReadingEnd } from '../ui/ReadingEnd'
import styles from './FileNames.module.css'
import { visibleText } from './visibleText'

/** The files that a question or a refusal is about, a line each. */
export function FileNames({ files }: { readonly files: readonly string[] }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is read with the arrow keys.
    <ul tabIndex={0} className={styles.files}>
      {files.map((file) => (
        <li key={file} title={visibleText(file)}>
          <bdi>{visibleText(file)}</bdi>
        </li>
      ))}
      <li aria-hidden>
        <ReadingEnd />
      </li>
    </ul>
  )
}
