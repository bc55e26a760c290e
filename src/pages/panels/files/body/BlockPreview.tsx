/*
 * Draws one block of a document as Markdown, with the document's folder as the base for relative
 * paths. A picture from a local path stays hidden until the host has found it within the project;
 * text and pictures with a web or data address are drawn at once.
 */
import { memo, useEffect, useState } from 'react'
import { bridgeOf } from '../../../host'
import { absolutePath, Markdown, MarkdownPlaceProvider } from '../../../markdown'
import { imageSourceOf } from '../editor/markdown/imageSource'
import type { PreviewBlock } from '../editor/markdown/markdownBlocks'
import { absolutePathOf, folderOf } from '../filePaths'

interface BlockPreviewProps {
  readonly sessionId: string
  readonly workdir: string
  readonly relPath: string
  readonly block: PreviewBlock
}

/** A part of a document as its readers see it. */
export const BlockPreview = memo(function BlockPreview({ sessionId, workdir, relPath, block }: BlockPreviewProps) {
  const folder = absolutePathOf(workdir, folderOf(relPath))
  const isAllowed = useIsInside(sessionId, workdir, folder, block)
  return (
    isAllowed && (
      <MarkdownPlaceProvider value={{ sessionId, workingDir: folder }}>
        <Markdown text={block.source} />
      </MarkdownPlaceProvider>
    )
  )
})

/** A document may name any picture of this computer. The panel shows those of the project, and the host knows which these are. */
function useIsInside(sessionId: string, workdir: string, folder: string, { kind, source }: PreviewBlock): boolean {
  const image = kind === 'image' ? imageSourceOf(source) : null
  const isLocal = image !== null && !/^(?:https?:|data:)/i.test(image)
  const [allowed, setAllowed] = useState<string | null>(null)
  useEffect(() => {
    if (!isLocal) return
    const root = absolutePath('.', workdir)
    const path = absolutePath(decode(image), folder)
    // The slash keeps `/p2/x.png` from counting as inside `/p`. For `/p/img/x.png` the host is
    // asked about `img/x.png`.
    if (!path.startsWith(`${root}/`)) return
    let isCurrent = true
    bridgeOf(sessionId)
      .fileBrowser.stat({ workdir, relPath: path.slice(root.length + 1) })
      .then(
        () => isCurrent && setAllowed(image),
        () => {}, // only its text is shown
      )
    // An answer for an earlier picture must not count once the block has changed.
    return () => {
      isCurrent = false
    }
  }, [isLocal, image, folder, sessionId, workdir])
  // The state holds the picture's source, not a yes or no, so a new source is hidden until its own
  // answer comes.
  return !isLocal || allowed === image
}

/**
 * A name such as `100%.png` isn't valid encoding and makes the decoder throw; it is then taken as
 * written.
 */
function decode(source: string): string {
  try {
    return decodeURIComponent(source)
  } catch {
    return source
  }
}
