/*
 * Turns a package manager's arguments into an action with an optional target, or undefined when
 * the call can't be named or carries a flag that rewrites files. The subcommand is settled in
 * stages: version and install first, then explicit script runs, tests and tool runs, and the name
 * left over is tried as a well-known script, as a tool and at last as a project script. The tool
 * check is exported on its own as well, and hands node over to the rules for node.
 */
import { baseName } from '../paths'
import { cliSubcommand, hasOption, isVersionRequest, positionals } from './cliArguments'
import type { CommandIntent } from './commandIntents'
import { nodeIntent } from './programIntents'

export const PACKAGE_MANAGERS = new Set(['npm', 'pnpm', 'yarn', 'bun'])

/**
 * Each of these is followed by a value of its own: in `pnpm --filter web test` the word `web`
 * belongs to the flag, and the subcommand is `test`.
 */
const VALUE_FLAGS = new Set(['--prefix', '-C', '--dir', '--filter', '-F', '-w', '--workspace', '--cwd'])

// Subcommands of the managers themselves: none of them is a script of the project.
const RESERVED = new Set(
  `add-user adduser audit bin bugs cache completion config create dedupe deprecate dist-tag docs doctor edit explain
  explore find-dupes fund get global help import info init link list login logout ls node outdated owner pack patch ping
  pkg plugin policies prefix prune publish rebuild remove repo restart rm root sbom self-update set shrinkwrap star stars
  start stop store team token uninstall unlink unpublish up update upgrade version versions view web whoami why
  workspace workspaces x`.split(/\s+/),
)

/** What a call of a package manager does. */
export function packageManagerIntent(manager: string, args: readonly string[]): CommandIntent | undefined {
  if (isVersionRequest(args)) return { action: 'showVersion', target: manager }
  const command = cliSubcommand(args, VALUE_FLAGS)
  if (!command) return undefined
  const { name } = command
  if (['install', 'i', 'ci', 'add'].includes(name)) {
    const target = positionals(command.args, VALUE_FLAGS).join(' ')
    // A bare `npm install` leaves an empty string, and spreading that adds no key, so the target
    // is absent instead of empty.
    return { action: 'install', ...(target && { target }) }
  }
  if (name === 'run' || name === 'run-script') {
    const script = cliSubcommand(command.args, VALUE_FLAGS)
    // What follows the script's name reaches the script, so `npm run lint -- --fix` must be turned
    // down before the name alone makes it a lint.
    if (!script || changesFiles(script.args)) return undefined
    // `lint:fix` isn't a known name to scriptIntent, so it is shown as a script called `lint:fix`
    // and not as a lint.
    return scriptIntent(script.name) ?? { action: 'runScript', target: script.name }
  }
  if (name === 'test' || name === 't') return changesFiles(command.args) ? undefined : { action: 'test' }
  if (name === 'exec' || name === 'dlx') {
    // Without dropping `--` first, `npm exec -- tsc --noEmit` would have the separator standing
    // before the tool.
    const tool = cliSubcommand(command.args.filter((argument) => argument !== '--'))
    return tool && toolBinaryIntent(tool.name, tool.args)
  }
  const known = scriptIntent(name)
  if (known) return changesFiles(command.args) ? undefined : known
  const tool = toolBinaryIntent(name, command.args)
  if (tool) return tool
  // Reached by names that no rule knows: `yarn deploy` becomes a script run, while `npm publish`
  // is reserved and stays undefined.
  return RESERVED.has(baseName(name)) ? undefined : { action: 'runScript', target: name }
}

/** What a tool of a project's tool chain does, when it only looks. */
export function toolBinaryIntent(program: string, args: readonly string[]): CommandIntent | undefined {
  switch (baseName(program)) {
    case 'vitest':
    case 'jest':
    case 'pytest':
      // Both spellings rewrite stored snapshots; the prefix also covers `--updateSnapshot`.
      return args.some((one) => one === '-u' || one.startsWith('--update')) ? undefined : { action: 'test' }
    case 'eslint':
      return hasOption(args, '--fix') ? undefined : { action: 'lint' }
    case 'tsc': {
      // The compiler writes its output unless this flag is set, and it takes a boolean after it,
      // so `--noEmit false` counts as a build that writes.
      const at = args.indexOf('--noEmit')
      return at < 0 || args[at + 1]?.toLowerCase() === 'false' ? undefined : { action: 'typecheck' }
    }
    case 'prettier':
      return args.includes('--check') || args.includes('-c') ? { action: 'checkFormatting' } : undefined
    case 'node':
      return nodeIntent(args)
    default:
      return undefined
  }
}

/** Well-known names of scripts, with what may follow them after a colon. */
function scriptIntent(name: string): CommandIntent | undefined {
  // `test:unit:watch` gives `test` and the parts `unit` and `watch`; the last one rejects the
  // name, while `test:unit` passes as a test.
  const [first, ...rest] = name.split(':')
  if (rest.some((part) => /^(fix|write|update|watch)$/.test(part))) return undefined
  if (first === 'test' || first === 'tests') return { action: 'test' }
  if (first === 'lint') return { action: 'lint' }
  if (first === 'typecheck' || first === 'type-check' || first === 'tsc') return { action: 'typecheck' }
  if (first === 'build') return { action: 'build' }
  return undefined
}

function changesFiles(args: readonly string[]): boolean {
  // Each pattern must fit a whole argument: `--update-snapshots` and `--fix=true` match,
  // `--fix-dry-run` doesn't.
  return args.some((one) => /^(-u|--update.*|--fix(=.*)?|--write)$/.test(one))
}
