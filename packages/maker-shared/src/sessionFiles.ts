/** The endings of files that hold a session. New ones get the first. */
export const SESSION_FILE_ENDINGS = ['.tovrashare', '.mshare'] as const

export const isSessionFile = (name: string): boolean =>
  SESSION_FILE_ENDINGS.some((ending) => name.toLowerCase().endsWith(ending))
