/*
 * Filters commands by name and sorts them by how well they match, in any letter case.
 */
import type { SlashCommand } from '@marnu/maker-shared/channels'

const MOST_COMMANDS = 25

/** The commands that fit what was typed behind the slash, the likeliest first. */
export function rankCommands(
  commands: readonly SlashCommand[],
  query: string,
  limit = MOST_COMMANDS,
): readonly SlashCommand[] {
  const typed = query.trim().toLowerCase()
  const fitting = commands.flatMap((command) => {
    const score = scoreOf(command.name.toLowerCase(), typed)
    // Compared with undefined because 0 is the best score and must not drop out.
    return score === undefined ? [] : [{ command, score }]
  })
  // The sort is stable, so equal scores keep the order of the given list.
  return fitting
    .sort((a, b) => a.score - b.score)
    .slice(0, limit)
    .map(({ command }) => command)
}

function scoreOf(name: string, typed: string): number | undefined {
  if (!typed || name === typed) return 0
  if (name.startsWith(typed)) return 1
  return name.includes(typed) ? 2 : undefined
}
