/*
 * Picks a small icon for a row of the tree, for files by matching the name against an ordered list
 * of patterns and for folders by whether they are open.
 */
import {
  Braces,
  File,
  FileArchive,
  FileCode,
  FileImage,
  FileMusic,
  FileSpreadsheet,
  FileTerminal,
  FileText,
  FileVideoCamera,
  Folder,
  FolderOpen,
  Lock,
  type LucideIcon,
  Settings2,
} from 'lucide-react'
import styles from './FileTree.module.css'

/** The first that fits a name. */
const icons: readonly (readonly [RegExp, LucideIcon])[] = [
  [/\.(?:md|mdx|markdown|txt|rst|adoc|pdf|docx?|odt|rtf)$|^(?:readme|license|changelog|notice)/i, FileText],
  [/\.(?:png|jpe?g|gif|webp|avif|bmp|ico|svg|tiff?)$/i, FileImage],
  [/\.(?:lock|lockb)$|-lock\.(?:json|yaml)$/i, Lock],
  [/\.(?:json[c5l]?)$/i, Braces],
  [/\.(?:sh|bash|zsh|fish|ps1|bat|cmd)$/i, FileTerminal],
  [/\.(?:csv|tsv|xlsx?|ods)$/i, FileSpreadsheet],
  [/\.(?:zip|tar|gz|tgz|bz2|xz|7z|rar)$/i, FileArchive],
  [/\.(?:mp4|mov|webm|mkv|avi)$/i, FileVideoCamera],
  [/\.(?:mp3|wav|ogg|flac|m4a)$/i, FileMusic],
  [/\.(?:ya?ml|toml|ini|conf|cfg|env|properties)$|^\.|^(?:dockerfile|makefile)$/i, Settings2],
  [
    /\.(?:[cm]?[jt]sx?|css|s[ac]ss|less|html?|xml|vue|svelte|py|rb|go|rs|java|kts?|swift|c|cc|cpp|h|hpp|cs|php|lua|sql|r|dart|ex|exs|hs|scala|clj|zig)$/i,
    FileCode,
  ],
]

export function FileIcon({ name }: { readonly name: string }) {
  // Order decides where several patterns fit: "package-lock.json" gets the lock before the braces
  // of other JSON files, and ".eslintrc.json" gets the braces before the settings icon of dot
  // files. Names that fit nothing, such as "notes", get the plain File.
  const Icon = icons.find(([pattern]) => pattern.test(name))?.[1] ?? File
  return <Icon size={14} className={styles.icon} />
}

export function FolderIcon({ isOpen }: { readonly isOpen: boolean }) {
  return isOpen ? <FolderOpen size={14} className={styles.icon} /> : <Folder size={14} className={styles.icon} />
}
