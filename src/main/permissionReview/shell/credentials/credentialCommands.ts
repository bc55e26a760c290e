import { executableName } from '../programs/knownPrograms'
import type { ShellWord } from '../reading/types'

/** Commands whose job is to show passwords, tokens or the whole environment; options aside. */
const CREDENTIAL_ALWAYS_ASK_PATTERNS: readonly RegExp[] = [
  /^(?:env|printenv|set|export|declare|typeset)$/,
  /^security (?:find-|dump-|export)/,
  /^gh auth token/,
  /^gcloud auth (?:application-default )?print-/,
  /^aws (?:configure (?:get|export)|secretsmanager get|ssm get-param|sts get-|ecr get-login)/,
  /^az (?:account get-access-token|keyvault secret show)/,
  /^(?:kubectl|oc) (?:get secrets?\b|describe secrets?\b|config view)/,
  /^vault (?:read|kv get|token|print)/,
  /^(?:op|bw|lpass|pass|gopass|keyring|chamber|doppler) (?:read|get|item|show|secrets|export|inject)/,
  /^secret-tool (?:lookup|search)/,
  /^(?:heroku config|vercel env|npm token|docker-credential-\S+ get)/,
]
const SHOWS_SECRETS = /^--(?:show-token|export-secret-(?:sub)?keys|with-decryption|reveal)$/

/** Whether a command shows credentials by itself, without naming a file. */
export function printsCredentials(words: readonly ShellWord[]): boolean {
  const texts = words.slice(0, 16).map((word) => word.text)
  const name = executableName(texts[0] ?? '')
  if (name === 'printenv') return true
  const options = texts.filter((text) => text.startsWith('-'))
  if (/^(?:export|declare|typeset)$/.test(name) && options.some((text) => /^-\w*p/.test(text))) return true
  if (name === 'set' && options.length) return false
  const call = [name, ...texts.slice(1).filter((text) => !text.startsWith('-'))].join(' ')
  return (
    CREDENTIAL_ALWAYS_ASK_PATTERNS.some((pattern) => pattern.test(call)) ||
    options.some((text) => SHOWS_SECRETS.test(text))
  )
}

const SECRET_VARIABLE = /\$\{?\w*(?:KEY|TOKEN|SECRET|PASS(?:WORD|WD)?|CREDENTIALS?|AUTH)(?![A-Za-z])/i

/** Whether a word holds the value of a variable that is named after a secret. */
export const takesSecretVariable = ({ text, unknown }: ShellWord): boolean =>
  unknown === 'variable' && SECRET_VARIABLE.test(text)
