/*
 * Turns mentions of files in a text into links with a context menu. Inline code, named files and
 * links each ask through useResolution where the written path leads, and differ in what they show
 * without a hit: plain code, plain text, or a link to the path as written. What is found ends in
 * FileLink, whose click opens the file and whose menu fileActions puts together from the kind of
 * file, the session and the computer it belongs to.
 */
import { canBrowserShow } from '@marnu/maker-shared/browserFiles'
import type { PathResolution } from '@marnu/maker-shared/channels'
import { baseName } from '@marnu/maker-shared/paths'
import { Copy, Download, File, FileText, Folder, FolderOpen, Globe } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { pathWithin } from '../common/pathWithin'
import { showInFolder } from '../common/showInFolder'
import { computerOf, saveRemoteFile } from '../common/transfers'
import { visibleText } from '../common/visibleText'
import { type Translate, useText } from '../texts'
import { copyText } from '../ui/copyText'
import chips from '../ui/inlineChip.module.css'
import { ContextMenu, type MenuEntry } from '../ui/Menu'
import { notices } from '../ui/notices'
import { Tooltip } from '../ui/Tooltip'
import { useMarkdownPlace } from './MarkdownContext'
import styles from './markdown.module.css'
import { classifyInlineCodeReference, type PathLocation, resolveLocalPath } from './markdownLinks'
import { resolveLinkPath } from './resolveLinkPath'
import { isPage, openAsText, openFile, openInBrowser, openPageBeside, showFile } from './shownFile'

/** Inline code; a link when it names a file or folder that is there. */
export function InlineCode({ text, isGrowing }: { readonly text: string; readonly isGrowing: boolean }) {
  const { workingDir } = useMarkdownPlace()
  // Text that still grows isn't looked up: half a path could name another file, and each new piece
  // would start another search.
  const location = isGrowing ? undefined : classifyInlineCodeReference(text)
  if (!location || workingDir === null) return <code>{text}</code>
  // The key mounts a new component for another text, so a path found for the old one never stands
  // behind the new words.
  return <CodeReference key={text} text={text} location={location} workingDir={workingDir} />
}

interface ReferenceProps {
  readonly location: PathLocation
  readonly workingDir: string
}

function CodeReference({ text, location, workingDir }: ReferenceProps & { readonly text: string }) {
  const found = useResolution(location.href, workingDir)
  // Only a unique hit makes a link. With any other status the text stays plain code, even if there
  // are candidates.
  const [path] = found?.status === 'unique' ? found.candidates : []
  if (path === undefined) return <code>{text}</code>
  return (
    <FileLink path={path} location={location}>
      <code>{text}</code>
    </FileLink>
  )
}

/** A file or folder that the user has named; a link when it is there. */
export function NamedFile({ text, path }: { readonly text: string; readonly path: string }) {
  const { workingDir } = useMarkdownPlace()
  return workingDir === null ? text : <NamedPath key={path} text={text} path={path} workingDir={workingDir} />
}

function NamedPath({
  text,
  path,
  workingDir,
}: {
  readonly text: string
  readonly path: string
  readonly workingDir: string
}) {
  // Takes the first candidate whatever the status, which is less strict than for inline code.
  const [found] = useResolution(path, workingDir)?.candidates ?? []
  if (found === undefined) return text
  return (
    <FileLink path={found} location={{ href: path }} className={chips.mention}>
      {path.endsWith('/') ? <Folder size={12} /> : <File size={12} />}
      <span>{visibleText(baseName(path))}</span>
    </FileLink>
  )
}

/** A link of a text to a file. It stays a link where nothing is found: whoever follows it learns that. */
export function LocalLink({ location, workingDir, children }: ReferenceProps & { readonly children: ReactNode }) {
  const written = resolveLocalPath(location.href, workingDir)
  // A file: address is turned into a path first; any other reference is looked up as it was
  // written, not as resolved here.
  const found = useResolution(/^file:/i.test(location.href) ? written : location.href, workingDir)
  return (
    <FileLink path={found?.candidates[0] ?? written} location={location}>
      {children}
    </FileLink>
  )
}

const ASK_AGAIN_MS = 4000

/** What the host finds. Agents also name what they are about to write, so a missing file is looked for once more. */
function useResolution(href: string, workingDir: string): PathResolution | undefined {
  const [found, setFound] = useState<PathResolution>()
  const { sessionId } = useMarkdownPlace()
  useEffect(() => {
    let isCurrent = true
    let timer = 0
    // The first call gets ask itself as its argument; the timer then calls it without one, so a
    // second miss sets no further timer. A missing file is thus looked for twice at most: at once,
    // and again 4000 ms after the first answer.
    const ask = async (again?: () => void) => {
      const answer = await resolveLinkPath(href, workingDir, sessionId)
      // An answer can arrive after unmounting or for an earlier href. Without this check it could
      // overwrite a newer one, or start a timer after the cleanup has already run.
      if (!isCurrent) return
      setFound(answer)
      if (answer.status === 'none' && again) timer = window.setTimeout(again, ASK_AGAIN_MS)
    }
    void ask(ask)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [href, workingDir, sessionId])
  return found
}

interface FileLinkProps {
  readonly path: string
  readonly location: PathLocation
  readonly className?: string
  readonly children: ReactNode
}

export function FileLink({ path, location, className = styles.fileLink, children }: FileLinkProps) {
  const t = useText()
  const { sessionId, workingDir } = useMarkdownPlace()
  const isOfProject = workingDir !== null && pathWithin(path, workingDir) !== undefined
  return (
    <ContextMenu entries={fileActions(path, location, { sessionId, isOfProject }, t)}>
      <span>
        <Tooltip text={path} side="top">
          <button type="button" className={className} onClick={() => void openFile(path, location, sessionId)}>
            {children}
          </button>
        </Tooltip>
      </span>
    </ContextMenu>
  )
}

/**
 * Builds the menu in display order; an entry that doesn't apply is spread in as an empty array. A
 * page that the browser can show, in the project of a session on this computer, gets open, open
 * beside, open in browser, show in folder and copy path. A PDF goes without the first.
 */
function fileActions(
  path: string,
  location: PathLocation,
  { sessionId, isOfProject }: { readonly sessionId: string | undefined; readonly isOfProject: boolean },
  t: Translate,
): readonly MenuEntry[] {
  const openHere = () =>
    void (isPage(path) ? openAsText(path, sessionId, location.line) : showFile(path, location, sessionId))
  // Undefined stands for this computer: only then is the folder entry offered. A file on another
  // device gets the entry for saving in its place.
  const device = computerOf(sessionId)
  const copy = () => copyText(path).catch(() => notices.error(t('chat.copyFailed')))
  return [
    ...(/\.pdf$/i.test(path) ? [] : [{ label: t('chat.file.open'), icon: <FileText size={14} />, onSelect: openHere }]),
    ...(canBrowserShow(path)
      ? [
          ...(isPage(path) && sessionId && isOfProject && device === undefined
            ? [
                {
                  label: t('rightSidebar.browser.menu.openBeside'),
                  icon: <Globe size={14} />,
                  onSelect: () => void openPageBeside(path, sessionId),
                },
              ]
            : []),
          {
            label: t('chat.file.openInBrowser'),
            icon: <Globe size={14} />,
            onSelect: () => void openInBrowser(path, sessionId),
          },
        ]
      : []),
    device === undefined
      ? { label: t('chat.file.showInFolder'), icon: <FolderOpen size={14} />, onSelect: () => void showInFolder(path) }
      : { label: t('chat.file.save'), icon: <Download size={14} />, onSelect: () => void saveRemoteFile(path, device) },
    { label: t('chat.file.copyPath'), icon: <Copy size={14} />, onSelect: () => void copy() },
  ]
}
