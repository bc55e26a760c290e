/*
 * Shows the commands that fit the typed name as rows of an OptionMenu. Ranking is left to
 * rankCommands, and the props not used here, the ref among them, go on to the menu as they are.
 * The parent gets the chosen name and does the insertion.
 */
import type { SlashCommand } from '@marnu/maker-shared/channels'
import { isSameCommand } from '@marnu/maker-shared/slashCommands'
import { type Ref, useMemo } from 'react'
import { useText } from '../../../texts'
import { OptionMenu, type OptionMenuHandle } from '../OptionMenu'
import { rankCommands } from './rankCommands'
import styles from './SlashCommandMenu.module.css'

interface SlashCommandMenuProps {
  readonly ref: Ref<OptionMenuHandle>
  readonly id: string
  readonly query: string
  readonly commands: readonly SlashCommand[]
  readonly onMarked: (optionId: string | undefined) => void
  readonly onChoose: (name: string) => void
  readonly onDismiss: () => void
}

/** The commands that fit what stands behind the slash, with what each does and whose it is. */
export function SlashCommandMenu({ commands, query, onChoose, ...menu }: SlashCommandMenuProps) {
  const t = useText()
  const fitting = useMemo(() => rankCommands(commands, query), [commands, query])
  // An exact name has the best score and so comes first, which is why one look is enough to tell
  // whether the query is complete.
  const [first] = fitting
  return (
    <OptionMenu
      {...menu}
      label={t('commands.label')}
      query={query}
      isComplete={first !== undefined && isSameCommand(first.name, query)}
      options={fitting.map(({ name, description, source }) => ({
        id: name,
        // The name goes out without the slash, which only the row adds.
        onChoose: () => onChoose(name),
        row: (
          <>
            <span className={styles.name}>/{name}</span>
            <span className={styles.description}>{description}</span>
            <span className={styles.source}>{t(`commands.source.${source}`)}</span>
          </>
        ),
      }))}
    />
  )
}
