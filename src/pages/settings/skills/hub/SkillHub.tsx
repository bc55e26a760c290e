/*
 * Lists the skills of the hub by search text, category and shelf, and opens a dialog for the one
 * chosen. The three choices go into useHubList, which waits for a pause in typing, reads the first
 * page, and appends further ones on request. Independently of that, the installed skills are read
 * from the host and again when they change, and together with the updates from the parent they
 * decide what the button of each row offers. The user's own shelf is also grouped by organisation.
 */
import type { HubIdentity, HubQuery, HubSkill } from '@marnu/maker-shared/channels'
import { groupBy } from '@marnu/maker-shared/groupBy'
import { Search, Sparkles } from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'
import { useHostAnswer } from '../../../common/useHostAnswer'
import { visibleText } from '../../../common/visibleText'
import { hostBridge } from '../../../host'
import { describeFailure, useText } from '../../../texts'
import { BusyNote } from '../../../ui/BusyNote'
import { Button } from '../../../ui/Button'
import { EmptyState } from '../../../ui/EmptyState'
import { SearchInput } from '../../../ui/SearchInput'
import { Select } from '../../../ui/Select'
import { SettingGroup, SettingRow } from '../../../ui/SettingRow'
import { describeRefusal } from '../skillRefusals'
import styles from '../skills.module.css'
import { HubDialog, type HubDialogProps } from './HubDialog'
import { HubFacts } from './HubFacts'
import { findUpdate, isInstalledFrom } from './installed'

/**
 * How long the choices have to stay unchanged before the hub is asked.
 */
const TYPING_MS = 250
/**
 * Stands for no category in the select, and is left out of the query.
 */
const ALL = '*'

/**
 * Keeps just the skills that have a hub version. It stands outside the component so that the hook
 * gets the same function at each render.
 */
const listInstalled = async () => (await hostBridge.skills.list([])).filter(({ hubVersion }) => hubVersion)

/** What of the hub is shown: the catalogue for everybody, that of the user's organisation, or what they have published. */
type Shelf = 'market' | 'team' | 'mine'
/**
 * What each shelf adds to a query. The order of the keys is also that of the options in the
 * select.
 */
const SHELVES: Readonly<Record<Shelf, Pick<HubQuery, 'scope' | 'isMine'>>> = {
  market: { scope: 'market' },
  team: { scope: 'team' },
  mine: { isMine: true },
}

interface SkillHubProps {
  readonly updates: readonly HubSkill[]
  /** Missing for whoever the hub doesn't know. */
  readonly identity: HubIdentity | undefined
}

/** What others have published, to be looked at and installed. */
export function SkillHub({ updates, identity }: SkillHubProps) {
  const t = useText()
  const [query, setQuery] = useState('')
  const [category, setCategory] = useState(ALL)
  const [shelf, setShelf] = useState<Shelf>('market')
  // Keeps the action from the moment of the click. When installing changes the list of installed
  // skills, the row behind changes, but the open dialog doesn't turn into another one.
  const [opened, setOpened] = useState<Pick<HubDialogProps, 'skill' | 'action'>>()
  const listCategories = useCallback(
    () => hostBridge.skillhub.listCategories(shelf === 'team' ? 'team' : 'market'),
    [shelf],
  )
  const { answer: categories = [] } = useHostAnswer(listCategories)
  const { answer: installed = [] } = useHostAnswer(listInstalled, hostBridge.skills.onChanged)
  const { skills, failure, isReading, hasMore, read } = useHubList(query, category, shelf)

  // For an installed version 1.0, an entry of 1.1 in updates gives "update". Once 1.1 is
  // installed, the same entry no longer counts and the answer is "open", even before the parent
  // has asked the hub again.
  const actionFor = (skill: HubSkill) => {
    const own = installed.find((one) => isInstalledFrom(one, skill))
    if (!own) return 'install'
    return findUpdate(own, updates) ? 'update' : 'open'
  }
  const row = (skill: HubSkill) => {
    const { name, scope, displayName, description, icon } = skill
    const action = actionFor(skill)
    return (
      <SettingRow
        key={`${scope} ${name}`}
        label={
          <span className={styles.title}>
            <SkillIcon key={icon} address={icon} />
            <span className={styles.name}>{visibleText(displayName)}</span>
          </span>
        }
        hint={
          <>
            <span className={styles.description}>{visibleText(description)}</span>
            <HubFacts skill={skill} />
          </>
        }
      >
        {(label) => (
          <>
            {action === 'open' && <span className={styles.installed}>{t('skills.hub.installed')}</span>}
            <Button aria-describedby={label} onClick={() => setOpened({ skill, action })}>
              {t(`skills.hub.${action}`)}
            </Button>
          </>
        )}
      </SettingRow>
    )
  }
  // The shelf of the team is offered only to those whose identity belongs to an organisation.
  const shelves = (Object.keys(SHELVES) as Shelf[]).filter((one) => one !== 'team' || identity?.isOrganization)
  return (
    <>
      <div className={styles.search}>
        <SearchInput label={t('skills.hub.search')} value={query} onValueChange={setQuery} />
        {identity && (
          <Select
            aria-label={t('skills.hub.shelf')}
            value={shelf}
            onValueChange={(next) => {
              setShelf(next)
              // The team has categories of its own, so an id chosen on one shelf may not exist on
              // the next.
              setCategory(ALL)
            }}
            options={shelves.map((value) => ({ value, label: t(`skills.hub.shelves.${value}`) }))}
          />
        )}
        {categories.length > 0 && (
          <Select
            aria-label={t('skills.hub.category')}
            value={category}
            onValueChange={setCategory}
            options={[
              { value: ALL, label: t('skills.hub.all') },
              ...categories.map(({ id, name }) => ({ value: id, label: visibleText(name) })),
            ]}
          />
        )}
      </div>
      {failure && (
        <div role="alert">
          <EmptyState compact title={failure} actions={<Button onClick={read}>{t('skills.again')}</Button>} />
        </div>
      )}
      {!failure && !isReading && !skills.length && (
        <EmptyState compact icon={<Search size={28} />} title={t('skills.hub.none')} />
      )}
      {groupByOwner(skills, shelf).map(([owner, owned]) => (
        <SettingGroup key={owner} title={owner ? visibleText(owner) : undefined}>
          {owned.map(row)}
        </SettingGroup>
      ))}
      {isReading && <BusyNote>{t('skills.hub.reading')}</BusyNote>}
      {hasMore && !isReading && (
        <div>
          <Button onClick={read}>{t('skills.hub.more')}</Button>
        </div>
      )}
      {opened && <HubDialog {...opened} onClosed={() => setOpened(undefined)} />}
    </>
  )
}

/** What the user has published for organisations stands under their names, behind what is their own. */
function groupByOwner(skills: readonly HubSkill[], shelf: Shelf) {
  // On the other shelves each skill gets the empty owner, which makes a single group without a
  // title.
  const ownerOf = ({ isOfOrganization, authorName = '' }: HubSkill) =>
    shelf === 'mine' && isOfOrganization ? authorName : ''
  // Sorts only by whether there is an owner: groups named b, empty and a come out as empty, b, a.
  // As sorting is stable, the named ones keep their order.
  return [...groupBy(skills, ownerOf)].toSorted(([a], [b]) => Number(a !== '') - Number(b !== ''))
}

interface HubList {
  readonly skills: readonly HubSkill[]
  readonly nextCursor?: string | undefined
  readonly failure?: string
  readonly isReading: boolean
}

/** What fits the question, page by page. */
function useHubList(query: string, category: string, shelf: Shelf) {
  const t = useText()
  const [list, setList] = useState<HubList>({ skills: [], isReading: true })
  // The number of the latest read. A read may set the list only while it still holds that number.
  const latest = useRef(0)

  // Reads the page that follows before: without a cursor the first one, otherwise the next, whose
  // skills are appended. It changes with each of the choices, and that is what starts the effect
  // below again.
  const read = useCallback(
    async (before: Pick<HubList, 'skills' | 'nextCursor'>) => {
      const own = ++latest.current
      const { skills, nextCursor: cursor } = before
      // What is already listed stays visible while the next page is on its way.
      setList({ ...before, isReading: true })
      const asked = {
        query: query.trim(),
        ...SHELVES[shelf],
        ...(category !== ALL && { category }),
        ...(cursor && { cursor }),
      }
      const next = await hostBridge.skillhub.list(asked).then(
        (answer): HubList => {
          // Skills and cursor stay as they were, so trying again asks for the same page and loses
          // nothing.
          if (!answer.ok) return { ...before, failure: describeRefusal(t, answer), isReading: false }
          const keyOf = ({ name, scope }: HubSkill) => `${scope} ${name}`
          // Pages can overlap when the hub changes between two reads. If a and b are listed and
          // the next page brings b and c, only c is added; b twice would also give two rows the
          // same key.
          const known = new Set(skills.map(keyOf))
          const more = answer.skills.filter((skill) => !known.has(keyOf(skill)))
          return { skills: [...skills, ...more], nextCursor: answer.nextCursor, isReading: false }
        },
        (error): HubList => ({ ...before, failure: describeFailure(error), isReading: false }),
      )
      // An answer to an earlier question may come after that to a later one, and is dropped here.
      if (own === latest.current) setList(next)
    },
    [query, category, shelf, t],
  )
  // Starts over with an empty list whenever a choice has changed. Three letters typed 100 ms apart
  // lead to one request, 250 ms after the last of them, because each new letter clears the timer
  // of the one before.
  useEffect(() => {
    const timer = setTimeout(() => void read({ skills: [] }), TYPING_MS)
    return () => {
      clearTimeout(timer)
      // Clearing the timer doesn't stop a read that is under way; raising the number makes its
      // answer count for nothing, also after unmounting.
      latest.current++
    }
  }, [read])
  // The caller's read goes on from the current list, so the same function serves both for more and
  // for trying again.
  return { ...list, hasMore: list.nextCursor !== undefined, read: () => void read(list) }
}

/** The picture that its author chose, unless it can't be had. */
function SkillIcon({ address }: { readonly address: string | undefined }) {
  // Stays true for as long as the icon is mounted. The row uses the address as key, so a new
  // address gets a new try.
  const [hasFailed, setFailed] = useState(false)
  if (!address || hasFailed) return <Sparkles size={16} aria-hidden />
  return (
    <img
      src={address}
      alt=""
      width={16}
      height={16}
      draggable={false}
      referrerPolicy="no-referrer"
      onError={() => setFailed(true)}
    />
  )
}
