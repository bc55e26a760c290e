import type { TextKey } from '@marnu/maker-shared/texts'

export interface Logger {
  debug(message: string, fields?: unknown): void
  info(message: string, fields?: unknown): void
  warn(message: string, fields?: unknown): void
  error(message: string, fields?: unknown): void
  fatal(message: string, fields?: unknown): void
}

/** A text of the host in the app's language, its placeholders filled. */
export type HostText = (key: TextKey, values?: Readonly<Record<string, string | number>>) => string
