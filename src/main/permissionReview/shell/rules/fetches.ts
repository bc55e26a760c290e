/*
 * Turns the addresses found in a command's words into 'ask' or 'review', never into an approval.
 * Known fetching programs are held to the wider test for the own network, other commands only to
 * the one for cloud credentials.
 */
import { executableName } from '../programs/knownPrograms'
import type { ShellWord } from '../reading/types'
import type { ShellVerdict } from '../types'
import { isCloudMetadataFetchTarget, isWithinOwnNetwork } from './fetchHosts'

const FETCHES = new Set([
  'curl',
  'wget',
  'http',
  'https',
  'xh',
  'aria2c',
  'invoke-webrequest',
  'invoke-restmethod',
  'iwr',
  'irm',
])
/** Files that an option makes the program send. */
const SENDS = /^(?:-[a-zA-Z]*[dFT]|--(?:data(?:-\w+)?|form|upload-file|post-file|body-file|json))$/

/** What it means that a command reaches out to these addresses. */
export function judgeFetch(words: readonly ShellWord[]): ShellVerdict {
  const isFetch = FETCHES.has(executableName(words[0]?.text ?? ''))
  const addresses = words.flatMap(({ text }, index) => {
    const named = text.split('://').slice(1)
    const isOperand = isFetch && index > 0 && !text.startsWith('-') && !SENDS.test(words[index - 1]?.text ?? '')
    return named.length || !isOperand ? named : [text]
  })
  return addresses.some(isFetch ? isWithinOwnNetwork : isCloudMetadataFetchTarget) ? 'ask' : 'review'
}
