/*
 * Works out from the arguments of gh whether it reads or changes something, and what. The first
 * two positionals, found past the global options, are the group and the command, and a table turns
 * them into an action; pairs it doesn't know give undefined. Calls of "gh api" have no such
 * command and are judged by method, fields and endpoint instead. They get an intent in every case,
 * with "ghApiCall" where reading and writing can't be told apart.
 */
import { cliSubcommand, hasOption, positionals, readCliOptionValue } from './cliArguments'
import type { CommandIntent } from './commandIntents'

/**
 * Each takes the next argument as its value. Otherwise "gh -R o/r pr list" would have "o/r" as its
 * group.
 */
const GH_GLOBAL_VALUE_FLAGS = new Set(['-R', '--repo', '--hostname'])
/**
 * Needed to find the endpoint: in "gh api -X POST repos/o/r/issues" the word POST must not be
 * taken for it.
 */
const GH_API_VALUE_FLAGS = new Set(
  '-X --method -f -F --raw-field --field -H --header -q --jq -t --template --input --cache -p --preview --hostname'.split(
    ' ',
  ),
)
const GH_SEARCH_GROUPS = new Set(['code', 'commits', 'issues', 'prs', 'repos'])

/**
 * By group, then command. commandIntents.ts has some of these names in its sets, such as
 * "ghPrRead" and "ghAuthStatus", so a renamed action has to change there too.
 */
const GH_ACTIONS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  pr: {
    list: 'ghPrRead',
    view: 'ghPrRead',
    status: 'ghPrRead',
    diff: 'ghPrRead',
    checks: 'ghPrChecks',
    create: 'ghPrCreate',
    checkout: 'ghPrCheckout',
    comment: 'ghPrChange',
    edit: 'ghPrChange',
    review: 'ghPrChange',
    ready: 'ghPrChange',
    close: 'ghPrChange',
    reopen: 'ghPrChange',
    merge: 'ghPrMerge',
  },
  issue: {
    list: 'ghIssueRead',
    view: 'ghIssueRead',
    status: 'ghIssueRead',
    create: 'ghIssueCreate',
    comment: 'ghIssueChange',
    edit: 'ghIssueChange',
    close: 'ghIssueChange',
    reopen: 'ghIssueChange',
  },
  auth: { status: 'ghAuthStatus', login: 'ghAuthChange', logout: 'ghAuthChange', refresh: 'ghAuthChange' },
  run: { list: 'ghRunRead', view: 'ghRunRead', watch: 'ghRunRead', rerun: 'ghRunChange', cancel: 'ghRunChange' },
}

/** What a call of the GitHub CLI does. */
export function githubCliIntent(args: readonly string[]): CommandIntent | undefined {
  const group = cliSubcommand(args, GH_GLOBAL_VALUE_FLAGS)
  if (!group) return undefined
  // Comes before the search for a command, because what follows "api" is an endpoint.
  if (group.name === 'api') return githubApiIntent(group.args)
  const command = cliSubcommand(group.args, GH_GLOBAL_VALUE_FLAGS)
  if (!command) return undefined
  if (group.name === 'search') return GH_SEARCH_GROUPS.has(command.name) ? { action: 'ghSearch' } : undefined
  if (group.name === 'repo' && command.name === 'list') return { action: 'ghRepoList' }
  if (group.name === 'repo' && command.name === 'view') {
    const [target] = positionals(command.args, GH_GLOBAL_VALUE_FLAGS)
    return { action: 'ghRepoView', ...(target && { target }) }
  }
  const actions = GH_ACTIONS[group.name]
  const action = actions && Object.hasOwn(actions, command.name) ? actions[command.name] : undefined
  return action ? { action } : undefined
}

/** Whether a call of GitHub's API reads or writes. */
function githubApiIntent(args: readonly string[]): CommandIntent {
  const method = readCliOptionValue(args, '-X', '--method')?.toUpperCase()
  const hasInput = hasOption(args, '--input')
  const fields = collectGithubApiFields(args)
  const endpoint = positionals(args, GH_API_VALUE_FLAGS)[0]?.toLowerCase()
  // The body comes from a file or standard input and can't be seen here. A method still tells
  // enough for other endpoints, but not for graphql, where the body holds the query.
  if (hasInput && (!method || endpoint === 'graphql')) return { action: 'ghApiCall' }
  if (endpoint === 'graphql') {
    // For graphql the text of the query tells reading from writing: "query=mutation { … }" writes,
    // while "query={ viewer { login } }" is the short form of a query.
    const query = fields
      .find((field) => field.startsWith('query='))
      ?.slice('query='.length)
      .trim()
    if (query && /^mutation\b/i.test(query)) return { action: 'ghApiMutation' }
    if (query && /^(query\b|\{)/i.test(query)) return { action: 'ghApiQuery' }
    // The text told nothing. If a method was given, the rule below decides.
    if (!method) return { action: 'ghApiCall' }
  }
  if (method) {
    if (method === 'GET' || method === 'HEAD') return { action: 'ghApiQuery' }
    return { action: ['POST', 'PUT', 'PATCH', 'DELETE'].includes(method) ? 'ghApiMutation' : 'ghApiCall' }
  }
  if (!endpoint) return { action: 'ghApiCall' }
  // Without a method, gh sends GET, but POST once there are fields: "gh api repos/o/r/issues -f
  // title=x" writes.
  return { action: fields.length ? 'ghApiMutation' : 'ghApiQuery' }
}

function collectGithubApiFields(args: readonly string[]): readonly string[] {
  const fields: string[] = []
  for (let i = 0; i < args.length; i++) {
    const argument = args[i] ?? ''
    // The value is consumed along with its option. If it is missing, an empty field is still
    // counted.
    if (['-f', '-F', '--raw-field', '--field'].includes(argument)) fields.push(args[++i] ?? '')
    else {
      const prefix = ['--raw-field=', '--field=', '-f', '-F'].find((one) => argument.startsWith(one))
      // Handles values joined to their option: "-fquery=x" and "--field=query=x" both give
      // "query=x".
      if (prefix && argument.length > prefix.length) fields.push(argument.slice(prefix.length))
    }
  }
  return fields
}
