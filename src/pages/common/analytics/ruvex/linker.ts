import { isRecord } from '@marnu/maker-shared/records'
import type { RuvexLog } from './console'

const PARAMETER = 'ruvex_id'

/** Links to these pages say from which installation they were opened. */
interface LinkerEntry {
  /** A part of their address. */
  readonly part_url: string
  /** The id goes behind the "#", for pages that find their way by that. */
  readonly after_hash: boolean
}

/** Follows the clicks on links. `readId` answers nothing while the user doesn't want it. */
export function startLinker(linker: readonly unknown[], readId: () => string | undefined, log: RuvexLog): void {
  const entries = linker.filter((entry, index): entry is LinkerEntry => {
    const isSound =
      isRecord(entry) && /[a-z0-9]\./i.test(String(entry.part_url)) && typeof entry.after_hash === 'boolean'
    if (!isSound) log.warning(`linker配置的第 ${index + 1} 项格式不正确，请检查参数格式`)
    return isSound
  })
  if (!entries.length) return
  // Before the page itself opens the address.
  document.addEventListener(
    'click',
    ({ target }) => {
      const link = target instanceof Element ? target.closest('a[href]') : null
      const address = link?.getAttribute('href') ?? ''
      const entry = entries.find(({ part_url }) => address.includes(part_url))
      const id = readId()
      if (link && entry && id) link.setAttribute('href', decorateAddress(address, entry.after_hash, id))
    },
    { capture: true },
  )
}

export function decorateAddress(address: string, isAfterHash: boolean, id: string): string {
  const [, base = '', query = '', hash = ''] = /^([^?#]*)(\?[^#]*)?(#.*)?$/s.exec(address) ?? []
  return isAfterHash ? `${base}${query}${withId(hash || '#', id)}` : `${base}${withId(query, id)}${hash}`
}

/** An id that is there already goes, with whatever follows it. */
function withId(part: string, id: string): string {
  const present = part.search(new RegExp(`[?&]${PARAMETER}=`))
  const rest = present < 0 ? part : part.slice(0, present)
  const joint = !rest.includes('?') ? '?' : rest.endsWith('?') ? '' : '&'
  return `${rest}${joint}${PARAMETER}=${encodeURIComponent(id)}`
}
