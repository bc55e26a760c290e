/*
 * Asks the host what a folder holds that the other agent could use, and offers it in a row whose
 * button opens the dialog. Each detection replaces the items that row and dialog share; it runs on
 * mounting, before opening and after writing.
 */
import type { ConversionItem, ConversionTarget } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { AGENT_NAMES } from '../../common/agentNames'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { CarryOverDialog } from './CarryOverDialog'

interface CarryOverProps {
  readonly folder: string
  /** Who is to get it. */
  readonly agent: ConversionTarget
  readonly onDone: () => void
}

/** Offers what the folder holds for the other agent, as long as there is something. */
export function CarryOver({ folder, agent, onDone }: CarryOverProps) {
  const t = useText()
  const [items, setItems] = useState<readonly ConversionItem[]>([])
  const [isOpen, setOpen] = useState(false)
  // The agent is the one that receives, so 'codex' as target means that the items come from
  // 'claude-code'.
  const from = AGENT_NAMES[agent === 'codex' ? 'claude-code' : 'codex']
  const detect = async () => {
    try {
      const found = await hostBridge.crossAgent.detect(folder, agent)
      // Renders at once, so that whoever awaits detect finds the page already updated. The focus
      // check after closing needs this: it has to run when the button is already gone.
      flushSync(() => setItems(found.items))
      return found.items
    } catch (failure) {
      // The items known so far stay, but the empty answer keeps the dialog from opening.
      notices.error(describeFailure(failure))
      return []
    }
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder or agent makes a new one of these.
  useEffect(() => void detect(), [])
  const possible = items.filter(({ obstacle }) => !obstacle)
  // An open dialog stays even if each item has an obstacle, since it is the place where obstacles
  // are shown.
  if (!possible.length && !isOpen) return null
  return (
    <>
      <SettingGroup>
        <SettingRow
          label={t('customizations.conversion.title', { agent: from })}
          hint={possible.map(({ label }) => label).join(' · ')}
        >
          {(label) => (
            <Button aria-describedby={label} onClick={async () => setOpen((await detect()).length > 0)}>
              {t('customizations.conversion.review')}
            </Button>
          )}
        </SettingRow>
      </SettingGroup>
      {isOpen && (
        <CarryOverDialog
          folder={folder}
          agent={agent}
          items={items}
          from={from}
          to={AGENT_NAMES[agent]}
          onClosed={async (hasWritten) => {
            setOpen(false)
            // Closing without having started changes nothing, so neither the parent nor this row
            // reads again.
            if (!hasWritten) return
            onDone()
            await detect()
            // The button that had the focus went with the last thing that it could show.
            if (document.activeElement === document.body) {
              document.querySelector<HTMLElement>('[role="tabpanel"]')?.focus()
            }
          }}
        />
      )}
    </>
  )
}
