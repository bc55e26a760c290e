import { pathWithin } from '../../../common/pathWithin'

/** The path within the folder, when the text is the full path of something in it and nothing else. */
export function readPath(text: string, folder: string): string | undefined {
  const path = text.trim().replace(/^(["'`])(.*)\1$/, '$2')
  return /[\r\n]/.test(path) ? undefined : pathWithin(path, folder)
}
