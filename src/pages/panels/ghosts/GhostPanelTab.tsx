import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { RightPanelProps } from '../../rightPanels'
import { GhostFrame } from './GhostFrame'

/** A plug-in's panel among the tabs beside a conversation. */
export default function GhostPanelTab({ tab: { state } }: RightPanelProps) {
  return <GhostFrame page="panel" ghostKey={(isRecord(state) && textOf(state.ghostKey)) || ''} />
}
