import { detectSensitivePath } from '../../../foundation/sensitivePaths'
import type { ShellWord } from '../reading/types'
import { braceExpansionCouldMatch } from './braces'
import { globCouldNameCredential } from './selectorGlobs'

/** Texts that people write. Of a folder named after secrets, only these are harmless. */
const SOURCE_FILE_SELECTOR_EXTENSIONS = new Set(
  (
    'ts tsx mts cts js jsx mjs cjs vue svelte astro py pyi rb go rs java kt kts scala swift c h cc cpp hpp cs fs php lua pl r jl ex exs ' +
    'erl hs ml clj dart zig sh bash zsh ps1 sql graphql proto css scss sass less html htm md mdx rst adoc svg snap diff patch'
  ).split(' '),
)

const BESIDE_SECRETS = new Set(['secret-directory', 'credentials-directory'])
/** What isn't a file of the user's own, or only holds a password when somebody put it there. */
const OTHER_CREDENTIALS =
  /(?:^|\/)(?:\.git\/config|etc\/(?:g?shadow-?|sudoers|ssl\/private\/.*)|proc\/[^/]+\/environ|Keychains\/.*|keyrings\/.*|Login Data|Cookies|key4\.db|logins\.json)$/i

const extensionOf = (path: string) => /[^/\\]\.(\w+)$/.exec(path)?.[1]?.toLowerCase() ?? ''

/** Whether a path names keys, passwords or tokens. */
export function isSensitiveCredentialPath(path: string): boolean {
  const detector = detectSensitivePath(path)
  if (detector === undefined || detector === 'git-internal-path')
    return OTHER_CREDENTIALS.test(path.replaceAll('\\', '/'))
  return !(BESIDE_SECRETS.has(detector) && SOURCE_FILE_SELECTOR_EXTENSIONS.has(extensionOf(path)))
}

/** Whether all that a pattern finds is source text with harmless names. */
export const selectorOnlyMatchesSourceFiles = (selector: string): boolean =>
  !braceExpansionCouldMatch(selector.replaceAll('\\', '/'), (candidate) => {
    const extension = extensionOf(candidate)
    const plain = candidate.replace(/[*?[\]!]/g, '')
    return (
      !SOURCE_FILE_SELECTOR_EXTENSIONS.has(extension) ||
      [plain, plain.slice(0, -extension.length - 1)].some((name) => isSensitiveCredentialPath(name))
    )
  })

/** "names" is a file known for what it holds; "may" a file of which only the running shell knows the name. */
export type CredentialRisk = 'names' | 'may' | undefined

/** Whether the file, or the files, that a word stands for hold credentials. */
export function credentialRiskOf({ text, unknown, isPattern }: ShellWord): CredentialRisk {
  if (isSensitiveCredentialPath(text)) return 'names'
  if (!isPattern || !/[*?[{]/.test(text)) return unknown && 'may'
  if (!unknown && selectorOnlyMatchesSourceFiles(text)) return undefined
  const isNamed = braceExpansionCouldMatch(text, (candidate) => {
    if (isSensitiveCredentialPath(candidate.replace(/[*?[\]!]/g, ''))) return true
    // Only a pattern that itself begins with a dot finds hidden files.
    return /(?:^|\/)\.[^/]*[*?[]/.test(candidate) && globCouldNameCredential(candidate) !== false
  })
  return isNamed ? 'names' : 'may'
}
