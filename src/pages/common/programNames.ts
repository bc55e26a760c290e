import type { FolderProgram, FolderTrustRequest } from '@marnu/maker-shared/interactions'
import type { Translate } from '../texts'
import { visibleText } from './visibleText'

type Named = Pick<FolderProgram, 'kind' | 'name'>

/** What a folder brings along, in words. The command itself stands beside them. */
export function programName(t: Translate, program: Named): string {
  const { kind, name } = program
  if (kind === 'permission_rule' && name === 'allow') return t('chat.folderTrust.allow')
  if (kind === 'permission_rule' && name === 'additionalDirectories') return t('chat.folderTrust.directory')
  const variable = variableOf(program)
  if (variable) return t('chat.folderTrust.variable', { name: visibleText(variable) })
  return t(`chat.folderTrust.${kind}`, { name: visibleText(name) })
}

const variableOf = ({ kind, name }: Named) => (kind === 'helper' ? /^env (.+)$/s.exec(name)?.[1] : undefined)

/** By these many programs start others, or take in what they are told to. */
const STARTS_PROGRAMS =
  /^(?:PATH|ENV|BASH_ENV|SHELL|IFS|PROMPT_COMMAND|LD_.+|DYLD_.+|GIT_.+|NODE_OPTIONS|PYTHON.+|PERL5.+|RUBY.+|JAVA_TOOL_OPTIONS|.*(?:EDITOR|PAGER|BROWSER|ASKPASS|COMMAND))$/i

/** What the user is asked about: programs, as soon as there is one. */
type Subject = 'programs' | 'rules' | 'settings' | 'instructions' | 'texts' | 'extensions'

function subjectOf(program: Named): Subject {
  const variable = variableOf(program)
  if (variable) return STARTS_PROGRAMS.test(variable) ? 'programs' : 'settings'
  if (program.kind === 'permission_rule') return 'rules'
  if (program.kind === 'instructions') return 'instructions'
  if (program.kind === 'import') return 'texts'
  return program.kind === 'own_extension' ? 'extensions' : 'programs'
}

/** The question about a folder, with what it means and the answers. */
export function folderQuestion(t: Translate, { programs, hasChanged }: FolderTrustRequest) {
  const [first = 'programs', ...others] = new Set(programs.map(subjectOf))
  const subject = first === 'programs' || others.includes('programs') ? 'programs' : others.length ? 'settings' : first
  const say = (what: 'title' | 'changed' | 'text' | 'yes' | 'no') => t(`chat.folderTrust.asks.${subject}.${what}`)
  return { title: say(hasChanged ? 'changed' : 'title'), text: say('text'), yes: say('yes'), no: say('no') }
}

const KINDS: readonly FolderProgram['kind'][] = ['hook', 'mcp_server', 'helper', 'unread', 'permission_rule', 'import']

/** What starts by itself comes before what is only allowed or told. */
export function worstFirst(programs: readonly FolderProgram[]): readonly FolderProgram[] {
  const rank = (program: FolderProgram) => {
    const place = KINDS.indexOf(program.kind)
    return place < 0 || subjectOf(program) === 'settings' ? KINDS.length : place
  }
  return programs.toSorted((one, other) => rank(one) - rank(other))
}
