import { toForwardSlashes } from './commandPlaces'

/** Where the operating system and what is installed for all live. */
const SYSTEM_WRITE_PATH_PATTERNS: readonly RegExp[] = [
  /^\/+(?:etc|usr|bin|sbin|lib\w*|boot|dev|proc|sys|root|opt|System|Library|Applications)(?:\/|$)/i,
  /^\/+(?:private\/)?(?:etc|var\/(?:lib|db|spool|cron|at|www|root))(?:\/|$)/i,
  /^\/*$/,
  /^[a-z]:\/?$/i,
  /^[a-z]:\/(?:windows|program files(?: \(x86\))?|programdata|boot|recovery)(?:\/|$)/i,
]

const SAFE_DEVICE_PATH = /^(?:\/dev\/(?:null|zero|full|tty|std(?:in|out|err)|fd\/\d+))$/

/** A folder of the operating system, or a device that holds something. */
export function isProtectedSystemPath(path: string): boolean {
  const plain = toForwardSlashes(path)
    .replace(/^\/+[?.]\/UNC\//i, '//')
    .replace(/^\/+[?.]\/(?=[a-z]:)/i, '')
  return !SAFE_DEVICE_PATH.test(plain) && SYSTEM_WRITE_PATH_PATTERNS.some((pattern) => pattern.test(plain))
}

export const isSafeDevice = (path: string): boolean => SAFE_DEVICE_PATH.test(path)
