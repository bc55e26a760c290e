import fs from 'node:fs/promises'
import path from 'node:path'
import { errorText } from '../../../foundation/errorCode'
import { type PdfText, SECTION_BREAK } from '../../../foundation/pdf'
import { isReviewSensitiveCredentialPath } from '../../../foundation/sensitivePaths'
import { MAX_ARTIFACT_BYTES, MAX_ARTIFACT_CHARS, MAX_ARTIFACTS } from '../limits'
import type { ArtifactReference } from './artifactReferences'
import { decodeText, readPathBounded } from './boundedRead'
import { classifyReviewArtifact } from './kinds'

export interface ArtifactEvidence {
  /** Copies as they were when the review began. The reviewer can read them there. */
  readonly copies: readonly { readonly label: string; readonly path: string }[]
  /** Folders that the user has let the reviewer look at in their place. */
  readonly folders: readonly string[]
  readonly excerpts: readonly {
    readonly label: string
    readonly format: string
    readonly coverage: string
    readonly content: string
  }[]
  /** What the reviewer doesn't get, and why. */
  readonly warnings: readonly { readonly label: string; readonly message: string }[]
}

interface ArtifactRequest {
  /** What was attached. */
  readonly attached: readonly ArtifactReference[]
  /** What is only named, and lies elsewhere than the reviewed folders: the user is asked. */
  readonly outside: readonly ArtifactReference[]
  readonly confirm: (paths: readonly string[]) => Promise<boolean>
  /** Reads no more characters than these. */
  readonly readPdf: (data: Uint8Array, maxChars: number) => Promise<PdfText>
  /** Where the copies are put. It is made with the first one. */
  readonly folder: string
}

/** Copies the files that belong to the task, so that the reviewer sees just these, and as they are now. */
export async function collectArtifacts(request: ArtifactRequest): Promise<ArtifactEvidence> {
  const warnings: { label: string; message: string }[] = []
  const copies: { label: string; path: string }[] = []
  const folders: string[] = []
  const excerpts: ArtifactEvidence['excerpts'][number][] = []
  let charsLeft = MAX_ARTIFACT_CHARS

  async function readPdf(data: Uint8Array, maxChars: number) {
    const { sections, clipped } = await request.readPdf(data, maxChars)
    return { content: sections.join(SECTION_BREAK), isWhole: !clipped }
  }

  const outside = await findReadable(request.outside, warnings)
  const isAllowed = outside.length > 0 && (await request.confirm(outside.map(({ path: file }) => file)))
  if (!isAllowed) warnings.push(...outside.map(({ name }) => ({ label: name, message: '用户没有允许读取该文件。' })))
  const attached = await findReadable(request.attached, warnings)
  const all = unique([...(isAllowed ? outside : []), ...attached])
  for (const { name } of all.slice(MAX_ARTIFACTS)) warnings.push({ label: name, message: '产物过多，未提供该文件。' })

  for (const [index, artifact] of all.slice(0, MAX_ARTIFACTS).entries()) {
    const { name: label } = artifact
    try {
      if ((await fs.stat(artifact.path)).isDirectory()) {
        folders.push(artifact.path)
        continue
      }
      const data = await readPathBounded(artifact.path, MAX_ARTIFACT_BYTES)
      await fs.mkdir(request.folder, { recursive: true, mode: 0o700 })
      const copy = path.join(request.folder, `${index + 1}-${path.basename(artifact.path)}`)
      await fs.writeFile(copy, data, { flag: 'wx', mode: 0o600 })
      copies.push({ label, path: copy })
      const kind = classifyReviewArtifact(artifact)
      if (kind === 'office')
        warnings.push({ label, message: '办公文档没有转换为文本，能否阅读取决于工具；结论必须声明这一缺口。' })
      const text = kind === 'text' ? decodeText(data) : null
      if (text === null && kind !== 'pdf') continue
      if (charsLeft <= 0) {
        warnings.push({ label, message: '产物正文超出本次摘录预算，未放入提示；请用只读工具查看。' })
        continue
      }
      const { content, isWhole } = text === null ? await readPdf(data, charsLeft) : cut(text, charsLeft)
      charsLeft -= content.length
      const format = path.extname(artifact.path).slice(1) || 'text'
      excerpts.push({ label, format, coverage: isWhole ? '全文' : '节选', content })
    } catch (error) {
      warnings.push({ label, message: `无法读取：${errorText(error)}` })
    }
  }
  return { copies, folders, excerpts, warnings }
}

const cut = (text: string, maxChars: number) => ({ content: text.slice(0, maxChars), isWhole: text.length <= maxChars })

/** With their real paths. What is no longer there has nothing to show. */
async function findReadable(
  references: readonly ArtifactReference[],
  warnings: { label: string; message: string }[],
): Promise<readonly ArtifactReference[]> {
  const found = await Promise.all(
    references.map(async (reference) => {
      const real = await fs.realpath(reference.path).catch(() => null)
      if (real === null) return []
      if (![reference.path, real].some(isReviewSensitiveCredentialPath)) return [{ ...reference, path: real }]
      warnings.push({ label: reference.name, message: '该路径可能包含密钥或凭据，已拒绝读取。' })
      return []
    }),
  )
  return found.flat()
}

const unique = (references: readonly ArtifactReference[]) =>
  references.filter((one, index) => references.findIndex((other) => other.path === one.path) === index)
