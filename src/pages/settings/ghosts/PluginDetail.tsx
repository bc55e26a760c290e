/*
 * Shows one installed plug-in as a page with its actions, notices, keys, switches, permissions,
 * tasks and contents. Most of what appears depends on the manifest and on the entry that the
 * ghostPages store has for the plug-in; the page itself only holds whether the permissions are
 * open. Changes go through helpers that take the whole plug-in, and the page gets the outcome as
 * new props. It is left through onClose, by the back button or after a removal.
 */
import { listGhostPermissions } from '@marnu/maker-shared/ghosts/permissions'
import type { GhostState, InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { ArrowLeft, Ellipsis } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { GhostKeys } from '../../common/ghostSetup/GhostKeys'
import { ghostPanelOpening } from '../../common/openGhostPanel'
import { NEW_SESSION_PATH } from '../../common/places'
import { callInNewSession } from '../../common/plugins/callPlugin'
import { updateFromPickedFile } from '../../common/plugins/installPlugin'
import { PluginIcon } from '../../common/plugins/PluginIcon'
import { tellFailure } from '../../common/tellFailure'
import { visibleText } from '../../common/visibleText'
import { GhostFrame } from '../../panels/ghosts'
import { ghostPages } from '../../stores/ghostPages'
import { useSeenGhost } from '../../stores/ghostUnread'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { useStore } from '../../ui/useStore'
import { listCapabilitySlots } from './capabilitySlots'
import { DetailMetadata } from './DetailMetadata'
import { HiddenTasks } from './HiddenTasks'
import { PermissionsDialog } from './PermissionsDialog'
import { PluginNotices } from './PluginNotices'
import { PluginSwitches } from './PluginSwitches'
import { PluginTasks } from './PluginTasks'
import styles from './plugins.module.css'
import { removePlugin } from './removePlugin'
import { ToolsSection } from './ToolsSection'

interface PluginDetailProps {
  readonly plugin: InstalledGhostView
  readonly state: GhostState
  readonly onClose: () => void
}

/** One plug-in: what it is, what it may do, and all that the user can change about it. */
export function PluginDetail({ plugin, state, onClose }: PluginDetailProps) {
  const t = useText()
  const navigate = useNavigate()
  // The back button is there in every state of the page, which makes it a sure place for the
  // focus. It gets it on arrival, and again when the hidden tasks are revealed and their button
  // goes.
  const back = useRef<HTMLButtonElement>(null)
  // The dialog is rendered only while this is true, so it starts anew each time it is opened.
  const [isAsking, setAsking] = useState(false)
  const { key, manifest, isEnabled, iconDataUrl } = plugin
  // A manifest may leave out both. With the defaults the length of the tools can be read, and an
  // empty description draws no paragraph.
  const { description = '', tools = [] } = manifest
  // For display only: the new session gets the name as the manifest has it.
  const name = visibleText(manifest.name)
  // The hint, the check for a program and the dialog all use this one list, so the number shown
  // before the dialog opens is the number shown in it.
  const permissions = listGhostPermissions(manifest)
  // Undefined while the store holds nothing, and when it has no entry for this key. Neither the
  // button for the panel nor the plug-in's own settings appear then. The settings are also left
  // out when the entry says that its pages have failed.
  const pages = useStore(ghostPages)?.find((one) => one.key === key)
  useSeenGhost(key)
  // A program outweighs the number of permissions: the hint then names it in place of the count
  // and is styled as a problem.
  const hasProgram = permissions.some(({ kind }) => kind === 'program')
  // One of the three is enough: no tools but a command gives true. The button for a new session
  // asks for more, as the plug-in must also be switched on and not be retired.
  const isForAgents = tools.length > 0 || Boolean(manifest.skill) || Boolean(manifest.command)
  // The row that led here is gone.
  useEffect(() => back.current?.focus({ preventScroll: true }), [])

  const remove = async () => {
    // The page closes only when removePlugin answers with yes. Otherwise it stays as it is, with
    // the plug-in still on it.
    if (await removePlugin(plugin)) onClose()
  }
  return (
    <article className={styles.detail} aria-labelledby="plugin-name">
      <Button ref={back} variant="quiet" icon={<ArrowLeft size={16} />} className={styles.back} onClick={onClose}>
        {t('settings.ghosts.back')}
      </Button>
      <header className={styles.head}>
        <PluginIcon manifest={manifest} iconDataUrl={iconDataUrl} size={48} />
        <div className={styles.words}>
          <h2 id="plugin-name">{name}</h2>
          <DetailMetadata author={manifest.author} version={manifest.version} />
        </div>
        {isForAgents && isEnabled && !plugin.retirement && (
          <Button
            onClick={() => {
              // Comes before the navigation, so the call has been handed over by the time the page
              // for a new session opens.
              callInNewSession({ key, name: manifest.name })
              void navigate(NEW_SESSION_PATH)
            }}
          >
            {t('settings.ghosts.use')}
          </Button>
        )}
        {pages?.panel?.place === 'pane' && (
          <Button onClick={() => void tellFailure(() => ghostPanelOpening.call(key))}>
            {t('settings.ghosts.openPanel')}
          </Button>
        )}
        <Menu
          align="end"
          entries={[
            { label: t('settings.ghosts.update'), onSelect: () => void updateFromPickedFile(plugin) },
            { kind: 'separator' },
            { label: t('settings.ghosts.remove'), danger: true, onSelect: () => void remove() },
          ]}
        >
          <IconButton label={t('settings.ghosts.menu', { name })} icon={<Ellipsis size={16} />} />
        </Menu>
      </header>
      {description && (
        <p className={styles.description} data-selectable>
          {visibleText(description)}
        </p>
      )}
      <PluginNotices plugin={plugin} state={state} />
      <Titled title={t('settings.ghosts.detail.keys')}>
        <GhostKeys ghostKey={key} />
      </Titled>
      {pages?.settings && !pages.hasFailed && (
        <Titled title={t('settings.ghosts.detail.ownSettings')}>
          <div className={styles.ownSettings}>
            <GhostFrame ghostKey={key} page="settings" />
          </div>
        </Titled>
      )}
      <PluginSwitches plugin={plugin} />
      <SettingGroup>
        <SettingRow
          label={t('settings.ghosts.detail.permissionsTitle')}
          hint={
            <span className={hasProgram ? styles.problem : undefined}>
              {hasProgram
                ? t('settings.ghosts.perm.node')
                : t('settings.ghosts.detail.permissionsDialogDescription', { count: permissions.length })}
            </span>
          }
        >
          {(label) => (
            <Button aria-describedby={label} onClick={() => setAsking(true)}>
              {t('settings.ghosts.detail.showPermissions')}
            </Button>
          )}
        </SettingRow>
      </SettingGroup>
      <PluginTasks plugin={plugin} />
      {manifest.agent && <HiddenTasks ghostKey={key} onRevealed={() => back.current?.focus()} />}
      <ToolsSection tools={tools} />
      <section aria-labelledby="plugin-contents">
        <h3 id="plugin-contents">{t('settings.ghosts.detail.contents')}</h3>
        <ul className={styles.slots}>
          {listCapabilitySlots(manifest).map((slot) => (
            <li key={slot}>{t(`settings.ghosts.slots.${slot}`)}</li>
          ))}
        </ul>
      </section>
      {isAsking && <PermissionsDialog items={permissions} onClosed={() => setAsking(false)} />}
    </article>
  )
}

/** Without content there is no title either. */
function Titled({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  // The section is labelled by the text and not by an id of the heading. This is used more than
  // once on the page, and a fixed id would then be there twice.
  return (
    <section className={styles.titled} aria-label={title}>
      <h3>{title}</h3>
      {children}
    </section>
  )
}
