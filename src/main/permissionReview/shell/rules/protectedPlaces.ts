import { toForwardSlashes } from './commandPlaces'

/** Where the operating system and what is installed for all live. */
const SYSTEM_WRITE_PATH_PATTERNS: readonly RegExp[] = [
  /^\/+(?:etc|usr|bin|sbin|lib\w*|boot|dev|proc|sys|root|opt|System|Library|Applications)(?:\/|$)/i,
  /^\/+(?:private\/)?(?:etc|var\/(?:lib|db|spool|cron|at|www|root))(?:\/|$)/i,
  /^\/*$/,
  /^[a-z]:\/?$/i,
  /^[a-z]:\/(?:windows|program files(?: \(x86\))?|programdata|boot|recovery)(?:\/|$)/i,
]

const SAFE_DEVICE_PATH = /^(?:\/dev\/(?:null|zero|full|tty|std(?:in|out|err)|fd\/\d+))$/

/** Files that something runs later, unasked: what is written there is a command that nobody judged. */
const RUN_LATER_PATTERNS: readonly RegExp[] = [
  // Git finds its settings by way of more than one file, and whatever else is changed there spoils the history.
  /\/\.git(?:$|\/(?!(?:.*\/)?(?:[^/]*\.lock|info\/exclude|(?:COMMIT_EDIT|MERGE_|SQUASH_)MSG)$))/i,
  /\/\.(?:husky|githooks)(?:\/|$)/i,
  /\/\.gitconfig$|\/\.config\/git\/config$/i,
  /\/\.(?:bash(?:rc|_profile|_login|_logout|_aliases)|profile|z(?:shrc|shenv|profile|login|logout)|kshrc|t?cshrc|login|inputrc)$/i,
  /\/\.(?:xprofile|xinitrc|xsessionrc|envrc|pam_environment)$|\/\.config\/(?:fish|autostart|systemd|environment\.d)(?:\/|$)/i,
  /\/(?:microsoft\.\w+_)?profile\.ps1$/i,
  /\/Library\/Launch(?:Agents|Daemons)(?:\/|$)|\/Start Menu\/Programs\/Startup(?:\/|$)|\/\.local\/bin(?:\/|$)/i,
  /\/\.(?:claude\/(?:settings[^/]*\.json|hooks(?:\/.*)?|plugins(?:\/.*)?)|codex\/(?:config\.toml|hooks[^/]*|rules(?:\/.*)?)|mcp\.json)$/i,
  // These tell where node, python or cargo lie, and may name a folder of the workspace.
  /\/(?:\.tool-versions|\.?mise(?:\.[\w-]+)*\.toml|rust-toolchain(?:\.toml)?)$/i,
  /\/\.pi\/(?:.*\/)?(?:settings\.json|extensions(?:\/.*)?)$|\/\.vscode\/tasks\.json$/i,
]

/** A folder of the operating system, or a device that holds something. */
export function isProtectedSystemPath(path: string): boolean {
  const plain = toForwardSlashes(path)
    .replace(/^\/+[?.]\/UNC\//i, '//')
    .replace(/^\/+[?.]\/(?=[a-z]:)/i, '')
  return !SAFE_DEVICE_PATH.test(plain) && SYSTEM_WRITE_PATH_PATTERNS.some((pattern) => pattern.test(plain))
}

export const isSafeDevice = (path: string): boolean => SAFE_DEVICE_PATH.test(path)

/** A hook, a profile of a shell, or another file whose content runs by itself. The name alone counts, wherever it lies. */
export function runsLater(path: string): boolean {
  const plain = `/${toForwardSlashes(path)}`
  return RUN_LATER_PATTERNS.some((pattern) => pattern.test(plain))
}
