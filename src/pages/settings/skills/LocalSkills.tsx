/*
 * Lists the skills that the host reports, in groups by origin, and opens one dialog at a time for
 * whatever the user picks. The host is asked with the recent workdirs, and its answer is split
 * into the app's own skills, which come first with the buttons for adding, and the found ones
 * beneath. Rows and buttons don't act on dialogs directly: they set one shared state, and the end
 * of the markup renders the dialog that fits it. Imports take a longer way, since a source must be
 * previewed by the host before its dialog can open.
 */
import type { HubIdentity, HubSkill, Skill, SkillPreview } from '@marnu/maker-shared/channels'
import { ChevronDown, File, Folder, Sparkles } from 'lucide-react'
import { type ReactNode, useRef, useState } from 'react'
import { pickOnce } from '../../common/pickOnce'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { BusyNote } from '../../ui/BusyNote'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { Menu } from '../../ui/Menu'
import { notices } from '../../ui/notices'
import { SettingGroup } from '../../ui/SettingRow'
import { HubDialog } from './hub/HubDialog'
import { findUpdate } from './hub/installed'
import { PublishDialog } from './hub/PublishDialog'
import { SkillDialog } from './SkillDialog'
import { ImportDialog } from './SkillImportDialog'
import { SkillRow } from './SkillRow'
import { describeRefusal } from './skillRefusals'
import styles from './skills.module.css'

/**
 * The order of the groups beneath the app's own. 'app' is left out because that group is rendered
 * apart, with the add buttons. Each entry serves both as the origin to filter by and as the last
 * part of two text keys, so a new one needs its texts too.
 */
const FOUND = ['plugin', 'built-in', 'user', 'project'] as const

/** The user's, and those of the projects of late. */
const listSkills = async () => hostBridge.skills.list(await hostBridge.localDb.recentWorkdirs.list())

/**
 * Which dialog is open, with just the data that it needs. One value holds it, so two dialogs can't
 * be open together, and undefined means none. The kind 'skill' without a skill opens an empty
 * dialog for writing a new one.
 */
type Opened =
  | { readonly kind: 'skill'; readonly skill?: Skill }
  | { readonly kind: 'update'; readonly skill: HubSkill }
  | { readonly kind: 'publish'; readonly name: string }
  | { readonly kind: 'import'; readonly source: string; readonly preview: SkillPreview }

interface LocalSkillsProps {
  /** Those of the skill hub that have a later version than is installed. */
  readonly updates: readonly HubSkill[]
  /** Missing for whoever can't publish anything there. */
  readonly identity: HubIdentity | undefined
  readonly onPublished: () => void
}

/** All skills of this computer. Those that the app keeps serve every agent. */
export function LocalSkills({ updates, identity, onPublished }: LocalSkillsProps) {
  const t = useText()
  // listSkills stands outside the component so that the hook gets the same function in every
  // render.
  const { answer: skills, failure, read } = useHostAnswer(listSkills, hostBridge.skills.onChanged)
  const [opened, setOpened] = useState<Opened>()
  // The button for writing a skill, which takes the focus after a row has been removed.
  const add = useRef<HTMLButtonElement>(null)

  // Previews a source and opens the import dialog with the result. A refused preview ends in a
  // notice instead, so the dialog is never opened with one. Both the pickers and the rows of found
  // skills come through here, the latter with the skill's own folder as source.
  const look = (source: string) =>
    tellFailure(async () => {
      const preview = await hostBridge.skills.preview(source)
      if (preview.ok) setOpened({ kind: 'import', source, preview })
      else notices.error(describeRefusal(t, preview))
    })
  const pick = (kind: 'folder' | 'file') =>
    tellFailure(async () => {
      const { dialog } = hostBridge
      const filters = [{ name: t('skills.fileKind'), extensions: ['zip', 'skill', 'md'] }]
      const { path } = await pickOnce(() =>
        kind === 'folder' ? dialog.showOpenDirectory({}) : dialog.showOpenFile({ filters }),
      )
      // Without a path, as when nothing was chosen, it ends here without a notice.
      if (path) await look(path)
    })
  const row = (skill: Skill) => {
    // The hub's later version of this skill, if there is one. It gives the row its version label,
    // and the same object is handed to the update dialog.
    const update = findUpdate(skill, updates)
    return (
      <SkillRow
        key={skill.folder}
        skill={skill}
        update={update && { version: update.latestVersion, open: () => setOpened({ kind: 'update', skill: update }) }}
        onOpen={() => setOpened({ kind: 'skill', skill })}
        onImport={() => void look(skill.folder)}
        onPublish={identity && (() => setOpened({ kind: 'publish', name: skill.name }))}
        onRemoved={async () => {
          // The list is read again before the focus moves: the removed row takes its menu, where
          // the user last was, with it, and the keyboard would be left without a place.
          await read()
          add.current?.focus()
        }}
      />
    )
  }
  // Empty while nothing has been read as well as when the app keeps no skill. That is why the
  // empty state below also tests skills: an undefined answer shows the busy note or the failure,
  // an answer without 'app' entries shows the empty state.
  const own = skills?.filter(({ origin }) => origin === 'app') ?? []
  const addButtons: ReactNode = (
    <div className={styles.buttons}>
      <Menu
        align="end"
        entries={[
          { label: t('skills.fromFolder'), icon: <Folder size={14} />, onSelect: () => void pick('folder') },
          { label: t('skills.fromFile'), icon: <File size={14} />, onSelect: () => void pick('file') },
        ]}
      >
        <Button>
          {t('skills.import')}
          <ChevronDown size={13} />
        </Button>
      </Menu>
      <Button ref={add} onClick={() => setOpened({ kind: 'skill' })}>
        {t('skills.write')}
      </Button>
    </div>
  )
  return (
    <>
      <p className={styles.intro}>{t('skills.intro')}</p>
      {failure && (
        <div role="alert">
          <EmptyState
            compact
            title={t('skills.notRead')}
            text={failure}
            actions={<Button onClick={() => void read()}>{t('skills.again')}</Button>}
          />
        </div>
      )}
      {!skills && !failure && <BusyNote>{t('skills.reading')}</BusyNote>}
      {skills && !own.length && (
        <EmptyState
          icon={<Sparkles size={28} />}
          title={t('skills.empty')}
          text={t('skills.emptyText')}
          actions={addButtons}
        />
      )}
      {own.length > 0 && (
        <SettingGroup title={t('skills.origins.app')} action={addButtons}>
          {own.map(row)}
        </SettingGroup>
      )}
      {FOUND.map((origin) => {
        // A group without skills is left out, heading included.
        const found = skills?.filter((skill) => skill.origin === origin) ?? []
        if (!found.length) return null
        return (
          <SettingGroup key={origin} title={t(`skills.origins.${origin}`)} hint={t(`skills.originHints.${origin}`)}>
            {found.map(row)}
          </SettingGroup>
        )
      })}
      {opened?.kind === 'skill' && <SkillDialog skill={opened.skill} onClosed={() => setOpened(undefined)} />}
      {opened?.kind === 'update' && (
        <HubDialog skill={opened.skill} action="update" onClosed={() => setOpened(undefined)} />
      )}
      {opened?.kind === 'publish' && identity && (
        <PublishDialog
          name={opened.name}
          identity={identity}
          onPublished={onPublished}
          onClosed={() => setOpened(undefined)}
        />
      )}
      {opened?.kind === 'import' && (
        <ImportDialog
          source={opened.source}
          preview={opened.preview}
          taken={own.map(({ name }) => name)}
          onClosed={() => setOpened(undefined)}
        />
      )}
    </>
  )
}
