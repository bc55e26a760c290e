import { extractCommandOutputPathCandidates } from '@marnu/maker-shared/toolCalls/producedFiles'
import type { ToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { File } from 'lucide-react'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../../host'
import { useText } from '../../../texts'
import chips from '../../inlineChip.module.css'
import { absolutePath, FileLink, useMarkdownPlace } from '../../markdown'
import { resolveLinkPath } from '../../markdown/resolveLinkPath'
import styles from './details.module.css'

type Command = Extract<ToolDescriptor, { kind: 'command' }>
type Cells = readonly (readonly string[])[]

interface ProducedFile {
  readonly path: string
  /** What a spreadsheet begins with. */
  readonly cells: Cells | null
}

/** Whoever comes back sees at once what was there before, so that nothing below moves. */
const known = new WeakMap<Command, readonly ProducedFile[]>()

/** The files that a finished command has written, as far as they are still there. */
export function ProducedFiles({ command }: { readonly command: Command }) {
  const t = useText()
  const { workingDir } = useMarkdownPlace()
  const [files, setFiles] = useState(() => known.get(command) ?? [])
  useEffect(() => {
    if (workingDir === null) return
    let isCurrent = true
    void findFiles(command, workingDir).then((found) => {
      known.set(command, found)
      if (isCurrent) setFiles(found)
    })
    return () => {
      isCurrent = false
    }
  }, [command, workingDir])
  if (!files.length) return null
  const nameOf = (path: string) => (path.startsWith(`${workingDir}/`) ? path.slice(`${workingDir}/`.length) : path)
  return (
    <ul className={styles.files} aria-label={t('chat.work.producedFiles')}>
      {files.map(({ path, cells }) => (
        <li key={path}>
          <FileLink path={path} location={{ href: path }} className={chips.mention}>
            <File size={12} />
            <span>{nameOf(path)}</span>
          </FileLink>
          {cells && <FirstCells cells={cells} />}
        </li>
      ))}
    </ul>
  )
}

async function findFiles({ command, cwd }: Command, workingDir: string): Promise<readonly ProducedFile[]> {
  const paths = extractCommandOutputPathCandidates(command).map((path) =>
    path.startsWith('~') ? path : absolutePath(path, cwd ?? workingDir),
  )
  const answers = await Promise.all(paths.map((path) => resolveLinkPath(path, workingDir)))
  const files = answers.flatMap(({ kind, candidates }) => (kind === 'file' ? candidates : []))
  return Promise.all(files.map(async (path) => ({ path, cells: await readCells(path) })))
}

async function readCells(path: string): Promise<Cells | null> {
  if (!/\.(?:xlsx|csv|tsv)$/i.test(path)) return null
  // Without them its name is enough.
  return hostBridge.fileBrowser.readSheet({ filePath: path }).catch(() => null)
}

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
