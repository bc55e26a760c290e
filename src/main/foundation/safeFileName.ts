import path from 'node:path'

const MAX_NAME_LENGTH = 80
/** File systems count bytes, and the name gets company. */
const MAX_NAME_BYTES = 200

/** The name without its folders and without what some file system refuses. Empty where nothing is left. */
export function safeFileName(suggested: string): string {
  const base = suggested.split(/[\\/]/).at(-1) ?? ''
  const name = base
    .replace(/[<>:"|?*\p{Cc}\p{Bidi_Control}]/gu, '')
    .replace(/(?<![. ])[. ]+$/, '')
    .trimStart()
  const ext = path.extname(name).slice(0, MAX_NAME_LENGTH / 2)
  const stem = [...name.slice(0, name.length - path.extname(name).length)]
  const isTooLong = () => {
    const whole = stem.join('') + ext
    return whole.length > MAX_NAME_LENGTH || Buffer.byteLength(whole) > MAX_NAME_BYTES
  }
  while (stem.length && isTooLong()) stem.pop()
  return stem.join('') + ext
}
