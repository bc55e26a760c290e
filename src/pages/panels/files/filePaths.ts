import { visibleText } from '../../common/visibleText'

export const folderOf = (relPath: string): string => relPath.slice(0, Math.max(0, relPath.lastIndexOf('/')))

export const nameOf = (relPath: string): string => relPath.slice(relPath.lastIndexOf('/') + 1)

/** The name as people see it: nothing in it hides or turns a part. */
export const shownName = (relPath: string): string => visibleText(nameOf(relPath))

export const joinPath = (folder: string, name: string): string => (folder ? `${folder}/${name}` : name)

export const isWithin = (relPath: string, folder: string): boolean =>
  relPath === folder || relPath.startsWith(`${folder}/`)

/** The path as other programs name it. */
export function absolutePathOf(workdir: string, relPath: string): string {
  const separator = workdir.includes('\\') ? '\\' : '/'
  return workdir.replace(/(?<![\\/])[\\/]+$/, '') + separator + relPath.replaceAll('/', separator)
}
