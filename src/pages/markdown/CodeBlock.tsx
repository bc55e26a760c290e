/*
 * Renders code from a text inside a frame with a title, actions and a copy button. CodeBlock picks
 * the body: the diff renderer for diff and patch, the highlighter for anything else. The frame
 * gets the raw code as a string beside its rendered children, so what is copied keeps the signs of
 * a diff. Wrapping and the copied mark are local state of each block.
 */
import { Check, Copy, WrapText } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useText } from '../texts'
import { classNames } from '../ui/classNames'
import { copyText } from '../ui/copyText'
import { IconButton } from '../ui/IconButton'
import { notices } from '../ui/notices'
import { CodeLines } from './CodeLines'
import styles from './code.module.css'
import { DiffLines, parseUnifiedDiffBlock } from './DiffBlock'

interface CodeBlockProps {
  readonly code: string
  readonly language: string
  readonly isGrowing: boolean
}

export function CodeBlock({ code, language, isGrowing }: CodeBlockProps) {
  const t = useText()
  const [wraps, setWraps] = useState(false)
  // A diff is coloured by the signs of its lines, not by a language, and needs no growing flag
  // since it is parsed anew on each render.
  const isDiff = language === 'diff' || language === 'patch'
  return (
    <CodeFrame
      title={language}
      code={code}
      actions={
        <IconButton
          label={t('chat.code.wrap')}
          icon={<WrapText size={14} />}
          aria-pressed={wraps}
          onClick={() => setWraps(!wraps)}
        />
      }
    >
      <pre className={classNames(styles.code, wraps && styles.wraps)}>
        <code>
          {isDiff ? (
            <DiffLines lines={parseUnifiedDiffBlock(code)} />
          ) : (
            <CodeLines code={code} language={language} isGrowing={isGrowing} />
          )}
        </code>
      </pre>
    </CodeFrame>
  )
}

interface CodeFrameProps {
  readonly title: string
  readonly code: string
  readonly actions?: ReactNode
  readonly children: ReactNode
}

/** The frame around code and diagrams, with a quiet bar for its language and actions. */
export function CodeFrame({ title, code, actions, children }: CodeFrameProps) {
  return (
    <figure className={styles.frame}>
      <figcaption className={styles.bar}>
        <span className={styles.language}>{title}</span>
        {actions}
        <CopyButton text={code} />
      </figcaption>
      {children}
    </figure>
  )
}

export function CopyButton({ text, className }: { readonly text: string; readonly className?: string }) {
  const t = useText()
  const [copied, setCopied] = useState(false)
  // The tick goes back after 1.5 seconds. A second copy within that time leaves copied at true, so
  // the effect doesn't run again and the time still counts from the first.
  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(() => setCopied(false), 1500)
    return () => clearTimeout(timer)
  }, [copied])
  const copy = async () => {
    try {
      await copyText(text)
      // Reached only once the copy has succeeded; a rejected one leads to the notice instead.
      setCopied(true)
    } catch {
      notices.error(t('chat.copyFailed'))
    }
  }
  return (
    <IconButton
      className={className}
      label={t(copied ? 'chat.copied' : 'chat.copy')}
      icon={copied ? <Check size={14} /> : <Copy size={14} />}
      onClick={copy}
    />
  )
}
