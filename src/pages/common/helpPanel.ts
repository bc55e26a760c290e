import { Store } from '../ui/Store'

class HelpPanel extends Store<boolean> {
  readonly open = (): void => this.replace(true)
  readonly close = (): void => this.replace(false)
}

/** Whether the help stands beside what the window shows. */
export const helpPanel = new HelpPanel(false)
