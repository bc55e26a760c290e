/*
 * Notes in the database which kept skills were used in a turn, and works out from those rows how a
 * skill's text is doing. The recorder follows the session events and at the end of a turn hands
 * over a function that tells the skills used; `store` writes a row for each kept one, with a hash
 * of its text at that time. `read` groups the rows by that hash and sets the current text against
 * the one used last before it. Both get the hash from `textKey`: if its recipe changed, older rows
 * would count as another text.
 */
import { createHash, randomUUID } from 'node:crypto'
import type { SkillUse, SkillVersionUse } from '@marnu/maker-shared/channels'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { readSlashCommand } from '@marnu/maker-shared/slashCommands'
import { errorText } from '../../foundation/errorCode'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { runAsBackgroundDbWork } from '../../localDb'
import type { KeptSkills } from '../kept'
import { readSkillText } from '../package'
import { SkillRecorder, type UsedSkill } from './skillUseRecorder'

/** Which account of it a row belongs to. Others could be made of the agents' own records. */
const ANALYZER = 'events-1'
const DAY_MS = 86_400_000
const SHOWN_DAYS = 30
const KEPT_DAYS = 180
/** Fewer say nothing of a text. */
const MIN_USES = 5

/**
 * Sums over all uses of one text, not averages; `perUse` divides them.
 */
interface VersionRow {
  readonly text: string
  readonly uses: number
  readonly latest: number
  readonly toolCalls: number
  readonly repeatedCalls: number
  readonly commands: number
  readonly failedCommands: number
}

export interface SkillUsageOptions {
  readonly captureOwner: CaptureOwner
  readonly kept: KeptSkills
  readonly log: Logger
}

/** How often agents use the skills that the app keeps, and whether a newer text works better than the one before. */
export function createSkillUsage({ captureOwner, kept, log }: SkillUsageOptions) {
  const recorder = new SkillRecorder(({ id: sessionId, agentKind }, used) => {
    // Taken at once and not within `note`, so that the lookup and the rows use the database of the
    // owner at the end of the turn, however late the work runs.
    const owner = captureOwner()
    const note = async () => {
      const names = await kept.names()
      if (!names.length) return
      const called = await findCalled(owner, sessionId)
      for (const skill of used(called && names.includes(called) ? called : undefined)) {
        if (names.includes(skill.name)) await store(owner, { sessionId, agentKind }, skill)
      }
    }
    runAsBackgroundDbWork(note).catch((error) =>
      log.warn('the use of skills was not noted', { sessionId, error: errorText(error) }),
    )
  })

  /** By which the versions of its text are told apart. */
  const textKey = async (name: string) => {
    const { description, instructions } = await readSkillText(kept.folderOf(name))
    // The zero byte marks where the description ends: without it, "ab" with "c" and "a" with "bc"
    // would give the same hash.
    return createHash('sha256').update(`${description}\0${instructions}`).digest('hex')
  }

  async function store(
    { db }: OwnerWork,
    { sessionId, agentKind }: { readonly sessionId: string; readonly agentKind: string },
    { name, work }: UsedSkill,
  ): Promise<void> {
    const now = Date.now()
    await db.exec(
      `INSERT INTO skill_usage_exposures (id, analyzer_version, raw_file_path, raw_line_no, session_id, agent_kind, skill_name,
         skill_document_hash, source, seen_at, tool_call_count, repeated_tool_call_count, command_call_count, command_failure_count)
       VALUES (?, ?, '', 0, ?, ?, ?, ?, 'session', ?, ?, ?, ?, ?)`,
      [
        ...[randomUUID(), ANALYZER, sessionId, agentKind, name, await textKey(name), now],
        ...[work.toolCalls, work.repeatedCalls, work.commands, work.failedCommands],
      ],
    )
    // Old rows go whenever the same skill is used again, so no separate clean-up has to run. Rows
    // of other analyzers are left alone.
    await db.exec('DELETE FROM skill_usage_exposures WHERE skill_name = ? AND analyzer_version = ? AND seen_at < ?', [
      ...[name, ANALYZER, now - KEPT_DAYS * DAY_MS],
    ])
  }

  async function read(name: string): Promise<SkillUse> {
    const rows = await captureOwner().db.query<VersionRow>(
      `SELECT skill_document_hash AS text, count(*) AS uses, max(seen_at) AS latest, sum(tool_call_count) AS toolCalls,
         sum(repeated_tool_call_count) AS repeatedCalls, sum(command_call_count) AS commands, sum(command_failure_count) AS failedCommands
       FROM skill_usage_exposures WHERE skill_name = ? AND analyzer_version = ? AND seen_at >= ?
       GROUP BY skill_document_hash ORDER BY latest DESC`,
      [name, ANALYZER, Date.now() - SHOWN_DAYS * DAY_MS],
    )
    const own = await textKey(name)
    const current = rows.find(({ text }) => text === own)
    // Rows come with the latest use first, so this is the other text that was used last, not the
    // one with the most uses.
    const former = rows.find(({ text }) => text !== own)
    // Both texts need enough uses: with 5 of the former and 4 of the current the smaller number is
    // 4, and no comparison is given.
    const isComparable = current && former && Math.min(current.uses, former.uses) >= MIN_USES
    const latest = rows[0]?.latest
    return {
      days: SHOWN_DAYS,
      uses: rows.reduce((sum, { uses }) => sum + uses, 0),
      usesOfText: current?.uses ?? 0,
      ...(latest !== undefined && { latest }),
      ...(isComparable && { comparison: { current: perUse(current), former: perUse(former) } }),
    }
  }

  // Bound, because the method reads private fields of the recorder and would throw when called
  // without it.
  return { noteEvent: recorder.noteEvent.bind(recorder), read }
}

/** The skill or command with which the user has begun the turn. */
async function findCalled({ db }: OwnerWork, sessionId: string): Promise<string | undefined> {
  // Messages of the same time are told apart by their row, the later one first. Without a message
  // the text is empty and no skill counts as called.
  const row = await db.queryOne<{ readonly content: string }>(
    "SELECT content FROM messages WHERE session_id = ? AND role = 'user' ORDER BY created_at DESC, rowid DESC LIMIT 1",
    [sessionId],
  )
  return readSlashCommand(readPersistedUserContent(row?.content ?? '')?.text ?? '')?.name.toLowerCase()
}

/**
 * A group has at least one row, so `uses` is never 0, but `commands` can be. Failures are a share
 * of the commands, not a number per use: 5 uses with 15 calls and 5 failures in 10 commands give 3
 * and 0.5.
 */
const perUse = ({ uses, toolCalls, repeatedCalls, commands, failedCommands }: VersionRow): SkillVersionUse => ({
  toolCalls: toolCalls / uses,
  repeatedCalls: repeatedCalls / uses,
  failedCommands: commands ? failedCommands / commands : 0,
})
