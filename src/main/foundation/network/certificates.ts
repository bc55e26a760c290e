import fs from 'node:fs'
import tls from 'node:tls'

const SYSTEM_BUNDLES = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
]

/**
 * Trusts what the system trusts: the certificates of a company's own proxy are installed there, and Node looks at its
 * own list only. Reading the bundle takes some 30 ms, so it waits for the first secure connection.
 */
export function createTrust(extraCertificates: readonly string[] = []): () => tls.SecureContext {
  let context: tls.SecureContext | undefined
  return () => {
    context ??= tls.createSecureContext({ ca: [...systemCertificates(), ...extraCertificates] })
    return context
  }
}

function systemCertificates(): readonly string[] {
  const own = process.env.NODE_EXTRA_CA_CERTS
  const bundle = SYSTEM_BUNDLES.map(readText).find(Boolean)
  const trusted = bundle ? [bundle] : [...tls.rootCertificates, ...storedCertificates()]
  return [...trusted, (own && readText(own)) || ''].filter(Boolean)
}

/** macOS and Windows keep theirs in a store that only later versions of Node can read. */
function storedCertificates(): readonly string[] {
  const { getCACertificates } = tls as { getCACertificates?: (type: 'system') => readonly string[] }
  return getCACertificates?.('system') ?? []
}

function readText(file: string): string | undefined {
  try {
    return fs.readFileSync(file, 'utf8')
  } catch {
    return undefined // The other places are tried, and at the end Node's own list.
  }
}
