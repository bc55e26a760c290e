/*
 * Decided once on import, from the address at that moment.
 */
import { resolveWindowEntry } from './windowEntry'

export const isMainWindow = resolveWindowEntry(window.location.href).windowKind === 'main'
