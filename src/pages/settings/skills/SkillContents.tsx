import type { SkillPreview } from '@marnu/maker-shared/channels'
import { visibleText } from '../../common/visibleText'
import { useText } from '../../texts'
import styles from './skills.module.css'

interface SkillContentsProps {
  readonly preview: SkillPreview
  /** Its files are in sight from the beginning. */
  readonly isOpen?: boolean
}

/** What a skill brings along, for whoever is about to take it in or to give it away. */
export function SkillContents({ preview, isOpen = false }: SkillContentsProps) {
  const t = useText()
  return (
    <>
      {preview.wishes.length > 0 && (
        <div>
          <p>{t('skills.wishes')}</p>
          <Lines lines={preview.wishes} />
        </div>
      )}
      <details open={isOpen}>
        <summary>{t('skills.files', { count: preview.files.length })}</summary>
        <Lines lines={preview.files} />
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
        <pre tabIndex={0} className={styles.text}>
          {preview.instructions}
        </pre>
      </details>
    </>
  )
}

const Lines = ({ lines }: { readonly lines: readonly string[] }) => (
  <ul className={styles.wishes}>
    {lines.map((line) => (
      <li key={line}>
        <code>{visibleText(line)}</code>
      </li>
    ))}
  </ul>
)
