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
  /\/\.claude\/(?:settings[^/]*\.json$|(?:hooks|plugins)(?:\/|$))|\/\.mcp\.json$/i,
  /\/\.codex\/(?:(?:config\.toml|hooks[^/]*)$|rules(?:\/|$))/i,
  // These tell where node, python or cargo lie, and may name a folder of the workspace.
  /\/(?:\.tool-versions|\.?mise(?:\.[\w-]+)*\.toml|rust-toolchain(?:\.toml)?)$/i,
  /\/\.pi\/(?:agent\/)?(?:settings\.json$|extensions(?:\/|$))/i,
  // Editors start tasks and servers from these as soon as the folder is open.
  /\/\.vscode\/(?:tasks|settings|launch|mcp)\.json$|\/\.cursor\/(?:mcp|hooks|environment)\.json$/i,
  // Package managers and tools for hooks load code, or run commands, that these name.
  /\/\.?(?:lefthook(?:-local)?|pre-commit-config)\.(?:ya?ml|toml|json)$/i,
  /\/(?:\.yarnrc(?:\.yml)?|\.?pnpmfile\.[cm]?js|\.cargo\/config(?:\.toml)?)$/i,
]

/** No system opens a file by a longer path, and the patterns take their time with long texts. */
const MAX_PATH = 10_000

/** A hook, a profile of a shell, or another file whose content runs by itself. The name alone counts, wherever it lies. */
export function runsLater(path: string): boolean {
  if (path.length > MAX_PATH) return true
  const plain = `/${path.replaceAll('\\', '/')}`
  return RUN_LATER_PATTERNS.some((pattern) => pattern.test(plain))
}

/**
 * Where in a project such files lie, for whoever has to name places in place of testing them: a sandbox, say. Folders
 * stand for all that they hold.
 */
export const RUN_LATER_PLACES: readonly string[] = [
  ...['.husky', '.githooks', '.envrc', '.mcp.json', '.claude', '.codex', '.pi', '.vscode', '.cursor'],
  ...['lefthook.yml', '.pre-commit-config.yaml', '.yarnrc.yml', '.pnpmfile.cjs', '.cargo/config.toml'],
]
