import { lastComplaint } from '../../foundation/lastComplaint'

const ABSOLUTE = String.raw`(?:[A-Za-z]:[\\/]|\\\\|\/)`
const QUOTED = new RegExp(String.raw`"(${ABSOLUTE}[^"\r\n]*)"|'(${ABSOLUTE}[^'\r\n]*)'`, 'g')
const OF_WINDOWS = /(?<![A-Za-z])(?:[A-Za-z]:[\\/]|\\\\)[^"')\]\r\n]*/g
/** Not the path of an address, nor the rest of a relative one. */
const BARE = /(?<![\w.:/-])\/[^\s"'()[\]:,]+/g

const nameOf = (place: string) => place.split(/[\\/]/).findLast(Boolean) ?? ''

/** Agents and users read what a program says; the folders of this computer are none of their business. */
export const sanitizePathsInHint = (text: string): string =>
  text
    .replace(QUOTED, (quoted, double?: string, single?: string) => {
      return `${quoted[0]}${nameOf(double ?? single ?? '')}${quoted[0]}`
    })
    .replace(OF_WINDOWS, nameOf)
    .replace(BARE, nameOf)

/** Why a program has ended, by its last words. */
export const explainComplaints = (complaints: string): string =>
  sanitizePathsInHint(lastComplaint(complaints.split('\n')))
