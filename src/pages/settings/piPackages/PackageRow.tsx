/*
 * Shows one installed pi package as a row, with a switch, a review button or an error depending on
 * its state, and a menu for the rest. The row changes nothing in the list itself: it calls the
 * host and tells the parent through its callbacks. Updates and removals report failures as
 * notices, because the row has no place of its own for them.
 */
import type { PiPackage } from '@marnu/maker-shared/channels'
import { Ellipsis } from 'lucide-react'
import { useState } from 'react'
import { showInFolder } from '../../common/showInFolder'
import { tellFailure } from '../../common/tellFailure'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { IconButton } from '../../ui/IconButton'
import { Menu, type MenuEntry } from '../../ui/Menu'
import { notices } from '../../ui/notices'
import { SettingRow } from '../../ui/SettingRow'
import { Spinner } from '../../ui/Spinner'
import { Switch } from '../../ui/Switch'
import { describePiPackageFailure } from './describePiPackageFailure'
import styles from './piPackages.module.css'

interface PackageRowProps {
  readonly found: PiPackage
  readonly onShow: () => void
  /**
   * `done` is the message for the case that nothing is left to approve; the parent decides whether
   * to show it.
   */
  readonly onFetched: (found: PiPackage, done: string) => void
  readonly onRemoved: () => void
}

export function PackageRow({ found, onShow, onFetched, onRemoved }: PackageRowProps) {
  const t = useText()
  const [isUpdating, setIsUpdating] = useState(false)
  const { id, version, folder, isEnabled, approval, problem } = found
  const name = visibleText(found.name)
  // A problem comes before a pending approval. So the row has three states: with a problem neither
  // switch nor review button, waiting with the review button, and otherwise the switch.
  const isWaiting = !problem && (approval === 'needed' || approval === 'changed')
  // One in a folder of the user's own is what it is.
  const isFetched = /^(?:npm|git):/.test(found.source)

  // Offered for sources that begin with `npm:` or `git:`. The spinner runs beside the other
  // controls, which stay usable meanwhile.
  const update = async () => {
    setIsUpdating(true)
    await tellFailure(async () => {
      const result = await hostBridge.piPackages.update(id)
      // A refusal is no exception, so it is told here, and returning leaves the parent uninformed.
      if (!result.ok) return notices.error(describePiPackageFailure(t, result))
      // Compares with the package as this row showed it when the update began. Equal fingerprints
      // mean that nothing new came, and the message says so.
      const isNew = result.package.fingerprint !== found.fingerprint
      onFetched(result.package, t(`settings.piPackages.${isNew ? 'updated' : 'upToDate'}`, { name }))
    })
    setIsUpdating(false)
  }
  const remove = async () => {
    const isConfirmed = await confirm({
      title: t('settings.piPackages.removeQuestion', { name }),
      description: t(`settings.piPackages.${isFetched ? 'removeText' : 'removeLocalText'}`),
      confirmText: t('settings.piPackages.remove'),
      destructive: true,
    })
    // Up to here nothing has been touched, so declining leaves the package as it was.
    if (!isConfirmed) return
    await tellFailure(async () => {
      await hostBridge.piPackages.remove(id)
      // Called after the host has removed the package, so that the parent moves the focus only
      // when the removal succeeded.
      onRemoved()
    })
  }
  // With a problem the contents cannot be opened, yet showing the files and removing stay
  // possible. Updating is left out for a local folder: `/work/tool` matches neither prefix.
  const entries: MenuEntry[] = [
    { label: t('settings.piPackages.contents'), disabled: Boolean(problem), onSelect: onShow },
    ...(isFetched ? [{ label: t('settings.piPackages.update'), onSelect: () => void update() }] : []),
    {
      label: t('settings.piPackages.showFiles'),
      onSelect: () => void showInFolder(folder, 'settings.piPackages.showFailed'),
    },
    { kind: 'separator' },
    { label: t('settings.piPackages.remove'), danger: true, onSelect: () => void remove() },
  ]
  // The hint gives way to the waiting text while an approval is due, and shows the source
  // otherwise. The menu button carries the package id, by which the page finds it again to set the
  // focus.
  return (
    <SettingRow
      label={
        <>
          {name} {version && <span className={styles.version}>{visibleText(version)}</span>}
        </>
      }
      hint={isWaiting ? <span className={styles.waits}>{t(waitingText(approval))}</span> : visibleText(found.source)}
      error={problem && t(problem === 'missing' ? 'settings.piPackages.missing' : 'settings.piPackages.notCheckable')}
    >
      {(label) => (
        <>
          {isUpdating && <Spinner label={t('settings.piPackages.updating', { name })} />}
          {isWaiting && (
            <Button aria-describedby={label} onClick={onShow}>
              {t('settings.piPackages.review')}
            </Button>
          )}
          {!isWaiting && !problem && (
            <Switch
              aria-labelledby={label}
              checked={isEnabled}
              onCheckedChange={(on) => void tellFailure(() => hostBridge.piPackages.setEnabled(id, on))}
            />
          )}
          <Menu entries={entries} align="end">
            <IconButton
              data-package-menu={id}
              label={t('settings.piPackages.menu', { name })}
              icon={<Ellipsis size={16} />}
            />
          </Menu>
        </>
      )}
    </SettingRow>
  )
}

/**
 * Asked only while the row waits, so whatever is not `changed` is a first approval.
 */
const waitingText = (approval: PiPackage['approval']) =>
  approval === 'changed' ? 'settings.piPackages.changed' : 'settings.piPackages.waits'
