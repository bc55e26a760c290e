// Names behind which people keep keys and passwords. Such files are never copied anywhere by the app.

const TEMPLATE = /[-_.](?:example|sample|template|dist|defaults)$|^(?:example|sample|template)\.env$/
/** ".env", ".env.local", ".env-prod", "prod.env". In a program's text "process.env" is no file. */
const ENV = /^\.env(?:[-_.]|$)|^(?!(?:process|import\.meta|deno|bun)\.)[^.].*\.env$/
const DIRECTORIES = new Set(['.ssh', '.gnupg', '.gpg', '.aws', '.azure', '.kube', '.password-store', '.vault'])
const FILE_NAMES = new Set([
  '.envrc',
  '.dev.vars',
  '.netrc',
  '_netrc',
  '.npmrc',
  '.pypirc',
  '.pgpass',
  '.my.cnf',
  '.htpasswd',
  '.git-credentials',
  '.dockercfg',
  '.vault-token',
  'kubeconfig',
  'service-account.json',
  'serviceaccount.json',
  'terraform.tfstate',
  'local.settings.json',
  'wp-config.php',
])
const PRIVATE_KEYS = ['rsa', 'dsa', 'ecdsa', 'ed25519', 'ecdsa_sk', 'ed25519_sk'].map((kind) => `id_${kind}`)
const PRIVATE_KEY = new RegExp(`^(?:${PRIVATE_KEYS.join('|')})$|^(?:.*[-_.])?private[-_.]?key(?:\\.(?:txt|der|json))?$`)
const EXTENSIONS = ['pem', 'key', 'p12', 'pfx', 'jks', 'keystore', 'kdbx', 'ppk', 'p8', 'asc', 'gpg', 'tfvars']
const EXTENSION = new RegExp(`\\.(?:${EXTENSIONS.join('|')})$`)
/** Below the home folder or a project. What ends with a slash is a folder. */
const PLACES = [
  ...['.config/gh/hosts.yml', '.config/git/credentials', '.config/gcloud/', '.config/op/', '.docker/config.json'],
  ...['.cargo/credentials', '.cargo/credentials.toml', '.gem/credentials', '.terraform.d/'],
  ...['.claude/.credentials.json', '.codex/auth.json', '.pi/agent/auth.json'],
]
const PLACE = new RegExp(
  `(?:^|/)(?:${PLACES.map((place) => place.replaceAll('.', '\\.') + (place.endsWith('/') ? '' : '$')).join('|')})`,
)
const CREDENTIAL_CONFIG_PREFIXES = ['.config/gh', '.config/gcloud', '.config/op', '.codex', '.claude', '.pi/agent']
const SECRET_TEXT = /^(?:client_)?(?:secret|credential)s?.*\.(?:json|ya?ml|toml|ini|env|txt|conf|cfg|properties)$/
/** What people and editors put behind a name to keep a copy. */
const COPY = /(?:\.(?:bak|backup|old|orig|save|copy)|~)$/

interface SensitivePathRules {
  /** Whether files such as ".env.example" are harmless. */
  readonly allowEnvTemplates?: boolean
  readonly excludeCredentialConfigDirs?: boolean
}

/** The class of a path that may hold secrets; undefined for all others. */
export function detectSensitivePath(
  path: string,
  { allowEnvTemplates = true, excludeCredentialConfigDirs = false }: SensitivePathRules = {},
): string | undefined {
  const whole = path.replaceAll('\\', '/').toLowerCase().replace(COPY, '')
  const segments = whole.split('/')
  const name = segments.at(-1) ?? ''
  if (whole === '.git' || whole.startsWith('.git/') || whole.includes('/.git/')) return 'git-internal-path'
  if (ENV.test(name) && !(allowEnvTemplates && TEMPLATE.test(name))) return 'env-file'
  if (segments.some((segment) => DIRECTORIES.has(segment))) return 'sensitive-directory'
  if (FILE_NAMES.has(name)) return 'sensitive-basename'
  if (PRIVATE_KEY.test(name)) return 'private-key-path'
  if (EXTENSION.test(name)) return 'sensitive-extension'
  if (PLACE.test(whole)) return 'sensitive-path'
  const isIn = (folder: string) => `/${whole}/`.includes(`/${folder}/`)
  if (excludeCredentialConfigDirs && CREDENTIAL_CONFIG_PREFIXES.some(isIn)) return 'sensitive-config-directory'
  if (/(?:^|\/)secrets?\/./.test(whole)) return 'secret-directory'
  if (/(?:^|\/)credentials?\/./.test(whole)) return 'credentials-directory'
  return SECRET_TEXT.test(name) ? 'secret-config-path' : undefined
}

/** What agents keep for one person alone, often with keys for their servers. */
const OWN_SETTINGS = /(?:^|\/)\.claude\/settings\.local\.json$/i

/**
 * Whether the path names keys or passwords. A review never reads or shows those. The rest of what a project has for agents
 * is code like any other: skills, hooks and settings run on other people's computers.
 */
export const isReviewSensitiveCredentialPath = (path: string): boolean =>
  detectSensitivePath(path) !== undefined || OWN_SETTINGS.test(path.replaceAll('\\', '/'))

/** The same names as globs, for whoever has a pattern in place of a path. */
export const SENSITIVE_CREDENTIAL_GLOB_PATTERNS: readonly string[] = [
  ...['.env', '.env.*', '.env-*', '.env_*', '*.env'],
  ...[...DIRECTORIES, 'secrets', 'credentials'].map((name) => `${name}/**`),
  ...[...FILE_NAMES, ...PRIVATE_KEYS, 'client_secret*.json', 'credentials.json'],
  ...['json', 'yml', 'yaml', 'toml', 'txt'].map((extension) => `secrets.${extension}`),
  ...EXTENSIONS.map((extension) => `*.${extension}`),
  ...PLACES.map((place) => (place.endsWith('/') ? `${place}**` : place)),
].map((name) => `**/${name}`)
