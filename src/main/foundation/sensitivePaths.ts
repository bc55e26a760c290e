// Names behind which people keep keys and passwords. Such files are never copied anywhere by the app.

const ENV_TEMPLATES = new Set(['.env.example', '.env.sample', '.env.template', '.env.dist', '.env.defaults'])
const DIRECTORIES = new Set(['.ssh', '.gnupg', '.gpg', '.aws', '.azure', '.kube', '.password-store', '.vault'])
const FILE_NAMES = new Set([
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
])
const PRIVATE_KEY = /^id_(?:rsa|dsa|ecdsa|ed25519)(?:_sk)?$|^(?:.*[-_.])?private[-_.]?key(?:\.(?:txt|der|json))?$/
const EXTENSIONS = ['pem', 'key', 'p12', 'pfx', 'jks', 'keystore', 'kdbx', 'ppk', 'p8', 'asc', 'gpg', 'tfvars']
const EXTENSION = new RegExp(`\\.(?:${EXTENSIONS.join('|')})$`)
const WHOLE_PATH =
  /(?:^|\/)\.(?:config\/(?:gh\/hosts\.yml|git\/credentials|gcloud\/|op\/)|(?:cargo|gem)\/credentials|docker\/config\.json|terraform\.d\/|claude\/\.credentials\.json|codex\/auth\.json|pi\/agent\/auth\.json)/
const CREDENTIAL_CONFIG_PREFIXES = ['.config/gh', '.config/gcloud', '.config/op', '.codex', '.claude', '.pi/agent']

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
  const whole = path.replaceAll('\\', '/').toLowerCase()
  const segments = whole.split('/')
  const name = segments.at(-1) ?? ''
  if (whole === '.git' || whole.startsWith('.git/') || whole.includes('/.git/')) return 'git-internal-path'
  const isEnv = name === '.env' || name.startsWith('.env.')
  if (isEnv && !(allowEnvTemplates && ENV_TEMPLATES.has(name))) return 'env-file'
  if (segments.some((segment) => DIRECTORIES.has(segment))) return 'sensitive-directory'
  if (FILE_NAMES.has(name)) return 'sensitive-basename'
  if (PRIVATE_KEY.test(name)) return 'private-key-path'
  if (EXTENSION.test(name)) return 'sensitive-extension'
  if (WHOLE_PATH.test(whole)) return 'sensitive-path'
  const isIn = (folder: string) => `/${whole}/`.includes(`/${folder}/`)
  if (excludeCredentialConfigDirs && CREDENTIAL_CONFIG_PREFIXES.some(isIn)) return 'sensitive-config-directory'
  if (/(?:^|\/)secrets?\/./.test(whole)) return 'secret-directory'
  if (/(?:^|\/)credentials?\/./.test(whole)) return 'credentials-directory'
  if (/^(?:secret|credential)s?.*\.(?:json|ya?ml|toml|ini|env)$/.test(name)) return 'secret-config-path'
  return undefined
}

/** The same names as globs, for whoever has a pattern in place of a path. */
export const SENSITIVE_CREDENTIAL_GLOB_PATTERNS: readonly string[] = [
  '**/.env',
  '**/.env.*',
  ...[...DIRECTORIES, 'secrets', 'credentials'].map((name) => `**/${name}/**`),
  ...[...FILE_NAMES, 'id_rsa', 'id_dsa', 'id_ecdsa', 'id_ed25519'].map((name) => `**/${name}`),
  ...EXTENSIONS.map((extension) => `**/*.${extension}`),
  ...['.config/gh/hosts.yml', '.config/gcloud/**', '.docker/config.json', '.codex/auth.json'].map(
    (name) => `**/${name}`,
  ),
  '**/.claude/.credentials.json',
]
