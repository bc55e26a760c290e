/*
 * Turns inline code into a button that opens a file, once the host side has confirmed that the
 * file exists. Until then, and for anything that isn't a path, the plain code is drawn.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { Tooltip } from '../../ui/Tooltip'
import { fileExists } from './fileExistence'
import { openFile } from './fileViewer'
import { classifyInlineCodeReference, type PathLocation, resolveLocalPath } from './links'
import { useMarkdownPlace } from './MarkdownContext'
import styles from './markdown.module.css'

/** Inline code; a link when it names a file that is there. */
export function InlineCode({ text, isGrowing }: { readonly text: string; readonly isGrowing: boolean }) {
  const { workingDir } = useMarkdownPlace()
  // Text that still grows may end in half a name, so it isn't looked up yet.
  const location = isGrowing || workingDir === null ? undefined : classifyInlineCodeReference(text)
  const path = location && resolveLocalPath(location.href, workingDir ?? '')
  // Holds the path that was found, not a flag. When the text changes, the old path no longer
  // equals the new one, and the link is gone until the new file is confirmed.
  const [found, setFound] = useState<string | null>(null)
  useEffect(() => {
    if (!path) return
    let isCurrent = true
    void fileExists(path).then((exists) => isCurrent && exists && setFound(path))
    return () => {
      isCurrent = false
    }
  }, [path])
  if (!location || !path || found !== path) return <code>{text}</code>
  return (
    <FileLink path={path} location={location}>
      <code>{text}</code>
    </FileLink>
  )
}

interface FileLinkProps {
  readonly path: string
  readonly location: PathLocation
  readonly children: ReactNode
}

export function FileLink({ path, location, children }: FileLinkProps) {
  return (
    <Tooltip text={path} side="top">
      <button type="button" className={styles.fileLink} onClick={() => void openFile(path, location)}>
        {children}
      </button>
    </Tooltip>
  )
}
