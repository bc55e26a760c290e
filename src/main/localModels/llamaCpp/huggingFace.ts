/*
 * Turns a reference such as "hf.co/owner/name:Q4_K_M" into the exact files to fetch. The reference
 * is split first, then the repository's tree is listed with sizes and hashes, and last one model
 * is chosen from that list, with all its parts if it is split. Nothing is kept between calls, and
 * whatever can't be resolved is thrown as an error.
 */
import { HUGGING_FACE_PREFIX } from '@marnu/maker-shared/localModelReferences'
import { isRecord, parseJson } from '@marnu/maker-shared/records'
import { isHttpsAt } from '../../foundation/download'
import { timeLimit } from '../../foundation/timeLimit'
import { LIST_TIMEOUT_MS } from '../limits'

/** A file whose bytes can be checked. */
export interface ModelFile {
  /** In the repository. */
  readonly path: string
  readonly size: number
  readonly sha256: string
}

/**
 * "sub/m-00002-of-00003.gguf" gives "sub/m", "00002" and "00003"; the zeros matter when the names
 * of the other parts are built.
 */
const SHARD = /^(.*)-(\d{5})-of-(\d{5})\.gguf$/i
const MAX_SHARDS = 256
/** The usual balance of size and quality. */
const PREFERRED = ['Q4_K_M', 'MXFP4', 'Q4_K_XL', 'Q4_0', 'Q4', 'Q5_K_M', 'Q8_0']

export const isHuggingFaceFile = (address: string) => isHttpsAt(address, ['huggingface.co', 'hf.co'])

/**
 * Each segment is encoded by itself, so that the slashes between folders stay.
 */
export const addressOfFile = (repository: string, file: string) =>
  `https://huggingface.co/${repository}/resolve/main/${file.split('/').map(encodeURIComponent).join('/')}`

/** "hf.co/owner/name:quantisation" in its parts. */
export function readRepository(reference: string): { readonly repository: string; readonly quantisation?: string } {
  if (!reference.startsWith(HUGGING_FACE_PREFIX)) throw new Error(`model not found on Hugging Face: ${reference}`)
  // An empty quantisation, as in "owner/name:", counts as none, and text after a second colon is
  // dropped.
  const [repository = '', quantisation] = reference.slice(HUGGING_FACE_PREFIX.length).split(':')
  return { repository, ...(quantisation ? { quantisation } : {}) }
}

/** The files of a repository that hold models, with their sizes and hashes. */
export async function listModelFiles(
  repository: string,
  fetch: typeof globalThis.fetch,
  signal: AbortSignal,
): Promise<readonly ModelFile[]> {
  const address = `https://huggingface.co/api/models/${repository}/tree/main?recursive=true`
  const limit = AbortSignal.any([signal, timeLimit(LIST_TIMEOUT_MS)])
  const response = await fetch(address, { signal: limit, headers: { 'user-agent': 'Marnu-Desktop' } })
  if (!response.ok) throw new Error(`Hugging Face answered HTTP ${response.status} for ${repository}`)
  const entries = parseJson(await response.text())
  return (Array.isArray(entries) ? entries : []).flatMap((entry) => {
    // Size and hash are read from the `lfs` record, so an entry without one can't be checked and
    // is left out.
    if (!isRecord(entry) || !isRecord(entry.lfs) || typeof entry.path !== 'string') return []
    const { path } = entry
    const { oid: sha256, size } = entry.lfs
    const name = path.slice(path.lastIndexOf('/') + 1)
    const isModel = /^[\w+][\w .+-]*\.gguf$/i.test(name) && !/mmproj/i.test(name)
    const isSound = typeof sha256 === 'string' && /^[\da-f]{64}$/i.test(sha256) && typeof size === 'number' && size > 0
    return isModel && isSound ? [{ path, size, sha256 }] : []
  })
}

/** The file or files of one model: the wanted quantisation, else the most usual one. */
export function chooseModelFiles(files: readonly ModelFile[], quantisation?: string): readonly ModelFile[] {
  // A file that isn't split counts as number 1; later parts can't be picked as a start.
  const firsts = files.filter(({ path }) => Number(SHARD.exec(path)?.[2] ?? 1) === 1)
  const named = (wanted: string) => {
    // The name must stand between separators: "Q4" fits "m-Q4_K_S.gguf" but not "m-IQ4_XS.gguf".
    const isPart = new RegExp(`(^|[-_./])${wanted.replace(/[.]/g, '\\.')}([-_./]|$)`, 'i')
    return firsts.find(({ path }) => isPart.test(path))
  }
  // The order of PREFERRED decides, not that of the files; the first file is taken only if no
  // preferred name fits.
  const first = quantisation ? named(quantisation) : (PREFERRED.map(named).find(Boolean) ?? firsts[0])
  if (!first) throw new Error(files.length ? `${quantisation} not found` : 'not gguf: the repository has no such file')
  const [, base = '', , count] = SHARD.exec(first.path) ?? []
  if (!count) return [first]
  // The cap bounds the search: a name that claims 99999 parts is looked up for 257 numbers, then
  // fails the count below.
  const numbers = Array.from({ length: Math.min(Number(count), MAX_SHARDS + 1) }, (_, index) => index + 1)
  const parts = numbers.flatMap((number) => {
    const path = `${base}-${String(number).padStart(5, '0')}-of-${count}.gguf`
    return files.find((file) => file.path === path) ?? []
  })
  if (parts.length !== Number(count)) throw new Error('the repository lacks a part of this model')
  return parts
}
