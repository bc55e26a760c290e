/*
 * Decides which page of the provider settings is shown, from the catalog snapshot and the current
 * place. The checks run in order: no snapshot, a known provider, connecting, choosing, and at last
 * the list. Child pages report back through callbacks that move the place with go, which leads to
 * the next page. The import and join dialogs lie over the choice and the list alone, and open by a
 * button or by a waiting link.
 */
import { lazy, Suspense, useCallback, useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { NEW_SESSION_PATH } from '../../common/places'
import { providerLinks, shareLinks } from '../../common/providerLinks'
import { providerCatalog, useProviderCatalog } from '../../stores/providerCatalog'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { notices } from '../../ui/notices'
import { Spinner } from '../../ui/Spinner'
import { useStore } from '../../ui/useStore'
import { ChooseProvider } from './ChooseProvider'
import { ConnectProvider } from './ConnectProvider'
import { MediaModelSettings } from './MediaModelSettings'
import { ProviderDetail } from './ProviderDetail'
import { ProviderList } from './ProviderList'
import { isInUse } from './providerState'
import styles from './providers.module.css'
import { WaitingShares } from './shares/WaitingShares'
import { useProviderPlace } from './useProviderPlace'

/**
 * React's lazy expects a module with a default export, so the named one is wrapped. The import
 * starts when the dialog is first rendered, which is why it needs a Suspense around it.
 */
const ImportDialog = lazy(async () => ({ default: (await import('./import/ImportDialog')).ImportDialog }))

const JoinDialog = lazy(async () => ({ default: (await import('./shares/JoinDialog')).JoinDialog }))

/** The providers of models: which there are, adding one, and what one offers. */
export function ProviderSettings() {
  const t = useText()
  const { snapshot, problem } = useProviderCatalog()
  const [place, go] = useProviderPlace()
  const navigate = useNavigate()
  // Both refs outlive the change from page to page, since this component stays mounted while its
  // children are swapped. Setting them causes no render; they are read when the list or the choice
  // is next drawn.
  const lastOpened = useRef<string>(undefined)
  const lastChoice = useRef<string>(undefined)
  const [isImporting, setImporting] = useState(false)
  const link = useStore(providerLinks)
  const [isJoining, setJoining] = useState(false)
  const shareLink = useStore(shareLinks)
  const toList = useCallback(() => go({ kind: 'list' }), [go])
  const toChoice = useCallback(() => go({ kind: 'choose' }), [go])
  // The user may have signed in as somebody else in a terminal.
  useEffect(() => void providerCatalog.refreshCatalogSnapshot(), [])

  // A snapshot that is already there wins over a problem, so a failed refresh does not replace the
  // page. Without one, it is the spinner until a problem is known.
  if (!snapshot) {
    if (!problem) return <Spinner label={t('settings.providers.loading')} />
    return <CatalogFailure />
  }
  const { providers } = snapshot
  const used = providers.filter(isInUse)
  if (place.kind === 'provider') {
    // An id that is not in the snapshot falls through to the code below, which shows the list, or
    // the choice if no provider is in use. The key gives each provider a fresh page, so a query
    // typed for one is not carried to the next.
    const provider = providers.find(({ id }) => id === place.id)
    if (provider) return <ProviderDetail key={place.id} provider={provider} searched={place.model} onBack={toList} />
  }
  const startSession = () => void navigate(NEW_SESSION_PATH)
  /** Whoever connects the first provider wants to get to work; a later one is looked at. */
  const welcome = ({ id, name }: { readonly id: string; readonly name: string }) => {
    const text = t('settings.providers.connect.connected', { name })
    // With nothing in use before, the session page opens at once and the notice needs no button.
    // Otherwise the notice offers a new session and the provider's page opens.
    if (!used.length) {
      notices.success(text)
      return startSession()
    }
    notices.success(text, { label: t('settings.shortcuts.names.newSession'), onSelect: startSession })
    go({ kind: 'provider', id })
  }
  if (place.kind === 'connect') {
    return (
      <ConnectProvider
        key={place.choice}
        choice={place.choice}
        providers={providers}
        onBack={toChoice}
        onConnected={welcome}
      />
    )
  }
  const startImport = () => setImporting(true)
  // Both steps are needed: the dialog is open while either isImporting is set or a link is
  // waiting, so resetting the flag alone would not close one that a link had opened.
  const endImport = () => {
    providerLinks.take()
    setImporting(false)
  }
  const importDialog = (isImporting || link !== null) && (
    <Suspense>
      <ImportDialog
        key={link}
        link={link}
        onClosed={endImport}
        onImported={(provider, action) => {
          // Only a newly created provider is welcomed like a connected one. Any other action is
          // reported as a saved key and leads to the provider's page, even if it is the only one.
          if (action === 'create') return welcome(provider)
          notices.success(t('settings.providers.import.keySaved', { name: provider.name }))
          go({ kind: 'provider', id: provider.id })
        }}
      />
    </Suspense>
  )
  // Closes in two steps for the same reason as endImport, here with the link of a share.
  const endJoining = () => {
    shareLinks.take()
    setJoining(false)
  }
  const dialogs = (
    <>
      {importDialog}
      {(isJoining || shareLink !== null) && (
        <Suspense>
          <JoinDialog key={shareLink} link={shareLink} onClosed={endJoining} />
        </Suspense>
      )}
    </>
  )
  // Whoever has no provider yet comes to add one.
  if (place.kind === 'choose' || !used.length) {
    // Remembers the choice before leaving, so that coming back from the connect page hands it to
    // ChooseProvider as lastChoice.
    const choose = (choice: string) => {
      lastChoice.current = choice
      go({ kind: 'connect', choice })
    }
    return (
      <>
        <ChooseProvider
          providers={providers}
          onBack={used.length ? toList : undefined}
          lastChoice={lastChoice.current}
          onChoose={choose}
          onImport={startImport}
          onJoin={() => setJoining(true)}
        />
        <WaitingShares providers={providers} />
        {dialogs}
      </>
    )
  }
  // Notes the id first, so that the list can give the focus back to this row on return.
  const open = (id: string) => {
    lastOpened.current = id
    go({ kind: 'provider', id })
  }
  return (
    <>
      <ProviderList
        providers={used}
        lastOpened={lastOpened.current}
        onOpen={open}
        onAdd={toChoice}
        onImport={startImport}
      />
      <WaitingShares providers={providers} />
      <MediaModelSettings />
      {dialogs}
    </>
  )
}

/**
 * Stands in for the whole page while there is no snapshot. A retry asks the catalog again, and the
 * page changes by itself once the store has a snapshot.
 */
function CatalogFailure() {
  const t = useText()
  return (
    <div className={styles.failure}>
      <EmptyState
        title={t('settings.providers.loadFailed')}
        text={t('settings.providers.loadFailedText')}
        actions={
          <Button onClick={() => void providerCatalog.refreshCatalogSnapshot()}>{t('settings.providers.retry')}</Button>
        }
      />
    </div>
  )
}
