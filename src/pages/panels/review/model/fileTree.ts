/*
 * Turns a flat list of files into a tree of folders. buildFileTree sorts the files by path and
 * puts them into mutable folders, then childrenOf walks these recursively and makes the read-only
 * nodes. The sort must come first: Maps and arrays keep the order of insertion, and nothing is
 * sorted afterwards.
 */
import { byPath } from '@marnu/maker-shared/diffs/byPath'

export interface TreeFile<File> {
  readonly type: 'file'
  readonly path: string
  readonly name: string
  readonly file: File
}

export interface TreeFolder<File> {
  readonly type: 'folder'
  readonly path: string
  readonly name: string
  readonly children: readonly TreeNode<File>[]
}

export type TreeNode<File> = TreeFolder<File> | TreeFile<File>

interface OpenFolder<File> {
  readonly folders: Map<string, OpenFolder<File>>
  readonly files: TreeFile<File>[]
}

/** The changed files by their folders: folders first, and a folder that holds nothing but another one in one line with it. */
export function buildFileTree<File>(files: readonly File[], pathOf: (file: File) => string): readonly TreeNode<File>[] {
  const root: OpenFolder<File> = { folders: new Map(), files: [] }
  const sorted = files.map((file) => ({ file, path: pathOf(file) })).sort(byPath)
  for (const { file, path } of sorted) {
    const names = path.split('/')
    // What is left in names after this are the folders alone; a file at the root has none and
    // stays in root.
    const name = names.pop() ?? path
    let folder = root
    for (const part of names) {
      let next = folder.folders.get(part)
      if (!next) {
        next = { folders: new Map(), files: [] }
        folder.folders.set(part, next)
      }
      folder = next
    }
    folder.files.push({ type: 'file', path, name, file })
  }
  return childrenOf(root, '')
}

function childrenOf<File>({ folders, files }: OpenFolder<File>, parent: string): readonly TreeNode<File>[] {
  return [
    ...[...folders].map(([name, folder]): TreeFolder<File> => {
      const path = parent ? `${parent}/${name}` : name
      const children = childrenOf(folder, path)
      const [only] = children
      // A lone subfolder takes the place of this folder: it keeps its own full path and only its
      // name grows. Children are finished first, so for "src/main/db" the node "db" becomes
      // "main/db" and then "src/main/db". A lone file does not cause this.
      return children.length === 1 && only?.type === 'folder'
        ? { ...only, name: `${name}/${only.name}` }
        : { type: 'folder', path, name, children }
    }),
    ...files,
  ]
}
