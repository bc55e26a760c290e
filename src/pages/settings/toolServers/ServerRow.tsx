/*
 * Shows one tool server with a button that checks it and a menu to edit or remove it. The result
 * of a check is held only in the row and fills two places: describe turns progress and success
 * into the hint, and a failure goes to the error. Editing and the list itself belong to the
 * parent, which is told through the callbacks.
 */
import type { CustomToolServer, ToolServerCheck } from '@marnu/maker-shared/channels'
import { Ellipsis } from 'lucide-react'
import { useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { SettingRow } from '../../ui/SettingRow'

interface ServerRowProps {
  readonly server: CustomToolServer
  readonly onEdit: () => void
  readonly onRemoved: () => void
}

export function ServerRow({ server, onEdit, onRemoved }: ServerRowProps) {
  const t = useText()
  const { id, name, url } = server
  // Undefined until the first check, then 'running', then the result. A new check replaces the old
  // result at once, so an old error does not stay while the new one runs.
  const [check, setCheck] = useState<ToolServerCheck | 'running'>()

  // A call that throws becomes a result that is not ok, so the state does not stay at 'running'
  // and both kinds of failure look the same in the row.
  const ask = async () => {
    setCheck('running')
    setCheck(
      await hostBridge.toolServers
        .check(id)
        .catch((error): ToolServerCheck => ({ ok: false, message: describeFailure(error) })),
    )
  }
  const remove = async () => {
    const isConfirmed = await confirm({
      title: t('toolServers.removeQuestion', { name }),
      description: t('toolServers.removeText'),
      confirmText: t('toolServers.remove'),
      destructive: true,
    })
    if (!isConfirmed) return
    // The parent hears of the removal only after the host has done it; if the host fails,
    // onRemoved is skipped and the row stays.
    await tellFailure(async () => {
      await hostBridge.toolServers.remove(id)
      onRemoved()
    })
  }
  // Besides naming the case, this narrows check to the failed result, the one with a message,
  // where the error is built.
  const isFailed = check && check !== 'running' && !check.ok
  return (
    <SettingRow
      label={name}
      hint={<span role="status">{describe(t, name, check) ?? url}</span>}
      error={isFailed ? t('toolServers.failed', { message: check.message }) : undefined}
    >
      {(label) => (
        <>
          <Button aria-describedby={label} busy={check === 'running'} onClick={() => void ask()}>
            {t('toolServers.check')}
          </Button>
          <Menu
            align="end"
            entries={[
              { label: t('toolServers.edit'), onSelect: onEdit },
              { kind: 'separator' },
              { label: t('toolServers.remove'), danger: true, onSelect: () => void remove() },
            ]}
          >
            <IconButton label={t('toolServers.menu', { name })} icon={<Ellipsis size={16} />} />
          </Menu>
        </>
      )}
    </SettingRow>
  )
}

/**
 * Undefined for a failed check as well as for none, and the caller then shows the address. A
 * server that answers with no tools still counts as a success, told with a count of 0.
 */
function describe(t: ReturnType<typeof useText>, name: string, check: ToolServerCheck | 'running' | undefined) {
  if (check === 'running') return t('toolServers.checking', { name })
  return check?.ok ? t('toolServers.tools', { count: check.tools.length }) : undefined
}
