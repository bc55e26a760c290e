/*
 * Lists what was found for a folder, grouped in the order of CUSTOMIZATION_KINDS, with the
 * problems as the last group. LongGroup decides whether a group appears and how much of it, and
 * leaves the drawing of a row to its children function, so it serves items and problems alike.
 * CustomizationRow adds origin, parse error and a warning about the model.
 */
import { CUSTOMIZATION_KINDS, type Customization, type CustomizationProblem } from '@marnu/maker-shared/channels'
import { FolderOpen } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { showInFolder } from '../../common/showInFolder'
import { visibleText } from '../../common/visibleText'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { IconButton } from '../../ui/IconButton'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import styles from './customizations.module.css'
import { findReplacements } from './missingModel'
import { placeIn } from './placeIn'

/** A folder can hold thousands. */
const SHOWN_AT_FIRST = 30

interface CustomizationGroupsProps {
  readonly folder: string
  readonly items: readonly Customization[]
  readonly errors: readonly CustomizationProblem[]
}

/** By kind, each with the place that it comes from. */
export function CustomizationGroups({ folder, items, errors }: CustomizationGroupsProps) {
  const t = useText()
  return (
    <>
      {CUSTOMIZATION_KINDS.map((kind) => {
        // Keeps the order of the items. The row's key joins path and index, so that several
        // entries with one path don't clash.
        const ofKind = items.filter((item) => item.kind === kind)
        return (
          <LongGroup key={kind} title={t(`customizations.kinds.${kind}`)} items={ofKind}>
            {(item, index) => <CustomizationRow key={`${item.absolutePath} ${index}`} folder={folder} item={item} />}
          </LongGroup>
        )
      })}
      <LongGroup title={t('customizations.problems.title')} items={errors}>
        {({ path, reason }, index) => (
          <SettingRow
            key={`${path} ${index}`}
            label={<span className={styles.name}>{visibleText(placeIn(folder, path))}</span>}
            hint={t(`customizations.problems.${reason}`)}
            actions={<ShowInFolder path={path} />}
          >
            {() => null}
          </SettingRow>
        )}
      </LongGroup>
    </>
  )
}

interface LongGroupProps<Item> {
  readonly title: string
  readonly items: readonly Item[]
  /**
   * Must return an element with a key, as the results go straight into a list.
   */
  readonly children: (item: Item, index: number) => ReactNode
}

function LongGroup<Item>({ title, items, children }: LongGroupProps<Item>) {
  const t = useText()
  // Has to stand above the early return, since hooks must run in the same order on each render.
  // Once true it stays so until the group is unmounted, which the page brings about by its key
  // when the agent changes.
  const [isWhole, setWhole] = useState(false)
  if (!items.length) return null
  // With 30 entries all are shown and there is no button; with 31 the first 30 are, and the button
  // names 31.
  const isCut = !isWhole && items.length > SHOWN_AT_FIRST
  return (
    <SettingGroup
      title={title}
      action={
        isCut && (
          <Button size="small" variant="quiet" onClick={() => setWhole(true)}>
            {t('customizations.showAll', { count: items.length })}
          </Button>
        )
      }
    >
      {(isCut ? items.slice(0, SHOWN_AT_FIRST) : items).map(children)}
    </SettingGroup>
  )
}

function CustomizationRow({ folder, item }: { readonly folder: string; readonly item: Customization }) {
  const t = useText()
  const { name, description, absolutePath, parseError, scope, model } = item
  const { snapshot } = useProviderCatalog()
  // Only entries of Claude Code that name a model are checked against the catalog.
  const isOfClaude = item.agentKind === 'claude-code' && model !== undefined
  // Undefined means no warning. While there is no snapshot, the search gets an empty list of
  // providers.
  const replacements = isOfClaude ? findReplacements(model, snapshot?.providers ?? []) : undefined
  // Shown below the name only if it differs from it, so that nothing is written twice.
  const place = placeIn(folder, absolutePath)
  // Every scope but these two is labelled as belonging to the project.
  const isOwn = scope === 'global' || scope === 'user'
  return (
    <SettingRow
      label={<span className={styles.name}>{visibleText(name)}</span>}
      hint={
        <>
          {description && <span className={styles.description}>{visibleText(description)}</span>}
          {parseError && (
            <span className={styles.broken}>
              {t('customizations.broken', { message: parseError.split('\n')[0] ?? '' })}
            </span>
          )}
          {replacements && (
            <span className={styles.broken}>
              {t('customizations.missingModel', { model: visibleText(model ?? ''), others: replacements.join(', ') })}
            </span>
          )}
          {place !== name && <span className={styles.place}>{visibleText(place)}</span>}
        </>
      }
      actions={<ShowInFolder path={absolutePath} />}
    >
      {() => <span className={styles.origin}>{t(isOwn ? 'customizations.own' : 'customizations.ofProject')}</span>}
    </SettingRow>
  )
}

function ShowInFolder({ path }: { readonly path: string }) {
  const t = useText()
  return (
    <IconButton
      label={t('chat.file.showInFolder')}
      icon={<FolderOpen size={14} />}
      onClick={() => void showInFolder(path)}
    />
  )
}
