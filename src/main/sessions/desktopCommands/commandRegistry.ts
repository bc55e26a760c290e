/*
 * Keeps the commands that the app runs itself, and finds, lists and executes them by name and
 * place. Lookups go through #find, so a command that is hidden in a place is unknown there.
 */
import type { CommandPlace } from '@marnu/maker-shared/channels'
import { isSameCommand } from '@marnu/maker-shared/slashCommands'
import type { CommandCall, DesktopCommand, ListedCommand } from './types'

/** What the app itself does when a message begins with its name. */
export class DesktopCommandRegistry {
  readonly #commands: DesktopCommand[] = []

  register(command: DesktopCommand): void {
    // Place plays no part here: two commands can't share a name even if they are never visible
    // together.
    if (this.#commands.some(({ name }) => isSameCommand(name, command.name))) {
      throw new Error(`DesktopCommandRegistry: duplicate command "/${command.name}"`)
    }
    this.#commands.push(command)
  }

  has(name: string, place: CommandPlace): boolean {
    return this.#find(name, place) !== undefined
  }

  /** In the order in which they were registered. */
  list(place: CommandPlace): readonly ListedCommand[] {
    return this.#commands
      .filter((command) => isVisible(command, place))
      .map(({ name, description }) => ({ kind: 'desktop', name, description: description() }))
  }

  isForDesk(name: string, place: CommandPlace): boolean {
    return this.#find(name, place)?.isForDesk ?? false
  }

  async execute(name: string, call: CommandCall): Promise<unknown> {
    // The call serves as the place too, so a command hidden there is refused like one that doesn't
    // exist.
    const command = this.#find(name, call)
    if (!command) throw new Error(`DesktopCommandRegistry: unknown command "/${name}"`)
    return command.execute(call)
  }

  #find(name: string, place: CommandPlace): DesktopCommand | undefined {
    return this.#commands.find((command) => isSameCommand(command.name, name) && isVisible(command, place))
  }
}

/**
 * A command without a check of its own is visible everywhere.
 */
const isVisible = ({ isVisible }: DesktopCommand, place: CommandPlace) => isVisible?.(place) ?? true
