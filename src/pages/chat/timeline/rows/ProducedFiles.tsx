/*
 * Finds the files that a tool call has produced and lists them with a link, the first cells of a
 * spreadsheet, and a player or 3D view where the type allows it. Paths are first gathered from the
 * command or the result text, then resolved against the working directory, and those that turn out
 * to be files are kept. Because this is asynchronous, the outcome is stored per message in a
 * module-wide WeakMap that supplies the initial state at the next mount.
 */
import { fileAddress } from '@marnu/maker-shared/fileAddress'
import { baseName } from '@marnu/maker-shared/paths'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { extractCommandOutputPathCandidates } from '@marnu/maker-shared/toolCalls/producedFiles'
import { File } from 'lucide-react'
import { useEffect, useState } from 'react'
import { isModelFile, ModelView } from '../../../common/models3d/ModelView'
import { pathWithin } from '../../../common/pathWithin'
import { MediaPlayer } from '../../../common/pictures/MediaPlayer'
import { mediaKindOf } from '../../../common/pictures/mediaKinds'
import { shownIn } from '../../../common/transfers'
import { visibleText } from '../../../common/visibleText'
import { bridgeOf } from '../../../host'
import { absolutePath, FileLink, useMarkdownPlace } from '../../../markdown'
import { resolveLinkPath } from '../../../markdown/resolveLinkPath'
import { useText } from '../../../texts'
import chips from '../../../ui/inlineChip.module.css'
import { documentPath } from '../model/documentTools'
import { readToolCall, type ToolCall } from '../model/toolCalls'
import styles from './details.module.css'

type Cells = readonly (readonly string[])[]

interface ProducedFile {
  readonly path: string
  /** What a spreadsheet begins with. */
  readonly cells: Cells | null
}

/** Whoever comes back sees at once what was there before, so that nothing below moves. */
const known = new WeakMap<SessionMessage, readonly ProducedFile[]>()

/** The files that a finished call has written, as far as they are still there. */
export function ProducedFiles({ call: { message, result } }: { readonly call: ToolCall }) {
  const t = useText()
  const { sessionId, workingDir } = useMarkdownPlace()
  // The stored list is read once, at mount. The effect below still searches again, so a file that
  // has gone since then drops out of the list.
  const [files, setFiles] = useState(() => known.get(message) ?? [])
  useEffect(() => {
    if (workingDir === null) return
    // A search cannot be called off, so its late answer must not overwrite the state after an
    // unmount or a change of inputs. It still goes into the store, where the next mount can use
    // it.
    let isCurrent = true
    void findFiles(producedPaths(message, result), workingDir, sessionId).then((found) => {
      known.set(message, found)
      if (isCurrent) setFiles(found)
    })
    return () => {
      isCurrent = false
    }
  }, [message, result, workingDir, sessionId])
  if (!files.length) return null
  return (
    <ul className={styles.files} aria-label={t('chat.work.producedFiles')}>
      {files.map(({ path, cells }) => (
        <li key={path}>
          <FileLink path={path} location={{ href: path }} className={chips.mention}>
            <File size={12} />
            <span>{visibleText(pathWithin(path, workingDir ?? '') ?? path)}</span>
          </FileLink>
          {cells && <FirstCells cells={cells} />}
          <Shown path={path} />
        </li>
      ))}
    </ul>
  )
}

/** What can be heard or seen without another program. */
function Shown({ path }: { readonly path: string }) {
  const { sessionId } = useMarkdownPlace()
  const src = shownIn(sessionId, fileAddress(path))
  const name = visibleText(baseName(path))
  const kind = mediaKindOf(path)
  // A media kind is tried before a model, and without a source address neither is drawn.
  if (src && kind) return <MediaPlayer kind={kind} src={src} name={name} />
  return src && isModelFile(path) ? <ModelView src={src} name={name} /> : null
}

/**
 * For a command the candidates come from the command line itself, not from its output. For other
 * tools they come from the text of the result, which counts as empty while there is none.
 */
function producedPaths(message: SessionMessage, result: SessionMessage | undefined): readonly string[] {
  const { descriptor, toolName } = readToolCall(message)
  if (descriptor.kind !== 'command') return documentPath(toolName, result?.content ?? '')
  const { command, cwd } = descriptor
  // A path in a command is relative to the directory the command ran in, which can differ from the
  // session's. With cwd "/a/b", "out.csv" is taken from there, while "~/out.csv" stays as it is.
  return extractCommandOutputPathCandidates(command).map((path) =>
    cwd && !path.startsWith('~') ? absolutePath(path, cwd) : path,
  )
}

async function findFiles(
  paths: readonly string[],
  workingDir: string,
  sessionId: string | undefined,
): Promise<readonly ProducedFile[]> {
  // Promise.all keeps the order of the paths, so the list follows the order in which they were
  // found.
  const answers = await Promise.all(
    paths.map((path) =>
      resolveLinkPath(path.startsWith('~') ? path : absolutePath(path, workingDir), workingDir, sessionId),
    ),
  )
  // An answer of another kind adds nothing, and one answer can add several candidates.
  const files = answers.flatMap(({ kind, candidates }) => (kind === 'file' ? candidates : []))
  return Promise.all(files.map(async (path) => ({ path, cells: await readCells(path, sessionId) })))
}

async function readCells(path: string, sessionId: string | undefined): Promise<Cells | null> {
  // The ending decides, in upper or lower case, before the bridge is asked. Other files get null
  // and are listed without a table.
  if (!/\.(?:xlsx|csv|tsv)$/i.test(path)) return null
  // Without them its name is enough.
  return bridgeOf(sessionId)
    .fileBrowser.readSheet({ filePath: path })
    .catch(() => null)
}

/**
 * The first row becomes the table's head. The default keeps an empty sheet from failing: header is
 * then an empty list and rows has nothing in it.
 */
function FirstCells({ cells: [header = [], ...rows] }: { readonly cells: Cells }) {
  return (
    <table className={styles.sheet}>
      <thead>
        <tr>
          {header.map((cell, column) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: cells have no identity but their place
            <th key={column}>{cell}</th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((row, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: see above
          <tr key={place}>
            {row.map((cell, column) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: see above
              <td key={column}>{cell}</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  )
}
