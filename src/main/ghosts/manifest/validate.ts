/*
 * Decides whether a plug-in's manifest is accepted, and gives its author one reason if not. Small
 * schemas for texts, paths and hosts are put together into larger ones, up to the strict schema of
 * the whole manifest. What depends on several fields is checked on the object that holds them all:
 * OAuth addresses against the hosts of `network`, setup requirements against the whole manifest.
 * Messages written at the rules become the reason, so their wording is part of the result.
 */
import { isNamedHost, namesPort } from '@marnu/maker-shared/ghosts/hosts'
import { isGhostId, isPluginNamespace } from '@marnu/maker-shared/ghosts/identity'
import { GHOST_HOOKS, GHOST_JOBS, GHOST_TOPICS, type GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import { parseMarnuVersion } from '@marnu/maker-shared/ghosts/versions'
import * as z from 'zod'
import { MAX_SCHEMA_DEPTH } from './schemaTexts'

export type ManifestCheck =
  { readonly ok: true; readonly manifest: GhostManifest } | { readonly ok: false; readonly reason: string }

/** Reads the `ghost.json` of a package. The reason is for the plug-in's author: it names the place. */
export function validateGhostManifest(value: unknown): ManifestCheck {
  // The manifest handed on is the parsed copy, not the given value: its texts are trimmed.
  const read = manifest.safeParse(value)
  if (read.success) return { ok: true, manifest: read.data }
  // Only the first issue is told. `{ id: 'Notes' }` gives `id: small letters, …`; an unknown key
  // at the top has an empty path, so its message stands without a place.
  const [issue] = read.error.issues
  const place = issue?.path.join('.')
  return { ok: false, reason: `${place ? `${place}: ` : ''}${issue?.message ?? 'not a manifest'}` }
}

/**
 * Blanks at the ends are cut first, so they don't count towards the limit, and a text of blanks
 * alone is refused.
 */
const words = (max: number) => z.string().trim().min(1).max(max)
/** A name in stores and links. */
const key = z.string().regex(/^[A-Za-z0-9][\w.-]{0,63}$/, 'letters, digits, "_", "." and "-" only, at most 64')
/** No hidden files, nothing above the package. */
const filePath = z
  .string()
  .max(256)
  .regex(/^[\w-][\w.-]*(?:\/[\w-][\w.-]*)*$/, 'a path within the package, with "/" between names')
/**
 * The refinement adds to the path rule and doesn't replace it: `../main.html` ends rightly but is
 * still refused.
 */
const page = filePath.refine((name) => name.endsWith('.html'), 'must be an .html file')
const program = filePath.refine((name) => /\.[cm]?js$/.test(name), 'must be a .js, .mjs or .cjs file')
/**
 * A bare name: no scheme, port or path. `*.` may stand once, at the front. The dotted part is
 * optional, so `localhost` passes.
 */
const host = z
  .string()
  .max(253)
  .regex(/^(?:\*\.)?[a-zA-Z0-9-]+(?:\.[a-zA-Z0-9-]+)*$/, 'a host such as "api.example.org" or "*.example.org"')
const hosts = z.array(host).max(64)
/**
 * Plain http is allowed for these links, unlike for the OAuth addresses, which `findUrlFault`
 * holds to https.
 */
const link = z.url({ protocol: /^https?$/ }).max(2048)
/**
 * Sets only an upper limit; an empty list passes unless the caller adds `min(1)`, as `anyOf` does.
 */
const few = <T extends z.ZodType>(item: T, max = 32) => z.array(item).max(max)
/**
 * Keys a, b, a make a set of two from three items, so the sizes differ and the list is refused.
 */
const distinct = <T>(items: readonly T[], keyOf: (item: T) => string) => new Set(items.map(keyOf)).size === items.length

/**
 * The addresses are plain strings at this point because judging them takes the host list of
 * `network`, which isn't in reach here. Defaults aren't filled in either: a missing `pkce` stays
 * missing, and `signInWithBrowser` reads it as true. Whoever else uses these fields has to settle
 * the default too.
 */
const oauth = z.strictObject({
  authorizeUrl: z.string(),
  tokenUrl: z.string(),
  scopes: few(words(256), 128).optional(),
  scopeDelimiter: z.string().max(8).optional(),
  pkce: z.boolean().optional(),
  extraAuthorizeParams: z.record(z.string().max(128), z.string().max(1024)).optional(),
  clientId: z.string().max(512).optional(),
  clientSecret: z.string().max(512).optional(),
  redirectPort: z.int().min(1024).max(65_535).optional(),
  tokenBroker: z.string().max(256).optional(),
  brokerBounce: z.strictObject({ path: z.string().max(512), callbackPath: z.string().max(512) }).optional(),
  identity: z
    .strictObject({
      url: z.string(),
      labelPath: words(128),
      displayTemplate: words(256).optional(),
      avatarPath: words(128).optional(),
    })
    .optional(),
})

/**
 * Both or neither: `source: "oauth"` without the declaration fails, and so does a declaration
 * under another source or none. Other sources are free text.
 */
const secret = z
  .strictObject({
    key,
    label: words(80),
    source: z.string().max(32).optional(),
    oauth: oauth.optional(),
    hint: words(500).optional(),
    url: link.optional(),
  })
  .refine(
    ({ source, oauth }) => (source === 'oauth') === (oauth !== undefined),
    'source "oauth" and "oauth" belong together',
  )

const network = z
  .strictObject({
    hosts,
    secrets: few(secret).optional(),
    connections: few(
      z.strictObject({ key, label: words(80), maxConnections: z.int().min(1).max(64).optional() }),
    ).optional(),
  })
  .superRefine(({ hosts, secrets = [] }, context) => {
    // Labels of a translation are found by key, so two secrets with one key couldn't be told apart
    // there.
    if (!distinct(secrets, ({ key }) => key)) context.addIssue({ code: 'custom', message: 'two secrets with one key' })
    for (const { oauth } of secrets) {
      if (!oauth) continue
      const { authorizeUrl, tokenUrl, identity } = oauth
      // The names on the left go into the message, so a fault in the identity address reads
      // `network.secrets[].oauth.identity.url …`. Without `identity` there is nothing to check for
      // it.
      const urls = { authorizeUrl, tokenUrl, ...(identity && { 'identity.url': identity.url }) }
      for (const [field, url] of Object.entries(urls)) {
        const fault = findUrlFault(url, hosts)
        if (fault) context.addIssue({ code: 'custom', message: `network.secrets[].oauth.${field} ${fault}` })
      }
    }
  })

/**
 * Returns the end of a sentence that the caller begins with the field's name, or undefined if the
 * address will do. The order counts: `new URL` throws on what it can't parse, so `canParse` has to
 * come first.
 */
function findUrlFault(url: string, named: readonly string[]): string | undefined {
  if (!url || url.length > 2048) return '必须是 1–2048 字符的字符串'
  if (!URL.canParse(url)) return '不是合法的绝对地址'
  const { protocol, port, username, password, hostname } = new URL(url)
  if (protocol !== 'https:' || port || namesPort(url) || username || password)
    return '仅支持 https 默认端口且不允许内嵌用户名/密码'
  // `login.example.org` is covered by `*.example.org`, but not by `example.net`.
  return isNamedHost(hostname, named) ? undefined : `的域名 ${JSON.stringify(hostname)} 必须命中 network.hosts 白名单`
}

/** What nests without end can't be written down again, nor told to a window. */
const isWithinDepth = (value: unknown, depth: number): boolean =>
  typeof value !== 'object' ||
  value === null ||
  (depth > 0 && Object.values(value).every((child) => isWithinDepth(child, depth - 1)))

/**
 * A `kv` requirement needs no declaration elsewhere; the other two kinds must name a key that the
 * manifest declares.
 */
const requirement = z.strictObject({ kind: z.enum(['secret', 'connection', 'kv']), key, label: words(80) })

/**
 * Of the parameters only the nesting is checked, not whether they are a proper JSON Schema.
 * Objects and arrays both count as levels: 64 pass, the 65th is reached with depth 0 and fails. A
 * schema within this limit ends before `mapSchema` stops descending, so its texts can be
 * translated at any level.
 */
const tool = z.strictObject({
  name: z.string().regex(/^[a-z][a-z0-9_-]{0,63}$/, 'small letters, digits, "_" and "-", a letter first'),
  description: words(4000),
  parameters: z
    .record(z.string(), z.unknown())
    .refine((schema) => isWithinDepth(schema, MAX_SCHEMA_DEPTH), 'nested too deeply')
    .optional(),
})

/**
 * The idle time runs from five seconds to a day. Like the other optional fields it gets no default
 * here.
 */
const node = z.strictObject({
  entry: program,
  lifecycle: z.enum(['resident', 'on-demand']).optional(),
  protocol: z.enum(['mcp-stdio', 'json-rpc']).optional(),
  idleTimeoutSeconds: z.int().min(5).max(86_400).optional(),
  secretBindings: few(
    z.strictObject({
      key,
      entry: program.optional(),
      oauthSecret: z.boolean().optional(),
      label: words(80),
      methods: few(words(128), 64).optional(),
      url: link.optional(),
      hint: words(500).optional(),
    }),
  ).optional(),
})

/**
 * Strict at each level, so a key must be listed here before a manifest may use it; `{ superpowers:
 * true }` is refused. The setup check sits at the very end because a secret may be declared under
 * `network` or `node`, and its `path` makes the reason begin with `setup: `. `satisfies` has the
 * compiler compare the result with the shared type, so a field that changes there in an
 * incompatible way fails the build.
 */
const manifest = z
  .strictObject({
    schemaVersion: z.literal(3, 'must be 3'),
    id: z.string().refine(isGhostId, 'small letters, digits and "-", at most 32'),
    name: words(80),
    version: z.string().refine((text) => parseMarnuVersion(text), 'a version such as "1.2.0"'),
    description: words(500).optional(),
    author: words(80).optional(),
    namespace: z.string().refine(isPluginNamespace, 'the short name of an organisation').optional(),
    command: z
      .string()
      .regex(/^[A-Za-z0-9][\w-]{0,31}$/, 'a word without "/"')
      .optional(),
    icon: filePath.optional(),
    mainView: z.strictObject({ html: page, title: words(80).optional(), icon: key.optional() }).optional(),
    panel: z
      .strictObject({
        html: page,
        position: words(32).optional(),
        minWidth: z.int().min(160).max(1200).optional(),
        defaultFraction: z.number().min(0.05).max(0.9).optional(),
        systemButtons: z.strictObject({ minimize: z.boolean().optional() }).optional(),
      })
      .optional(),
    settingsHtml: page.optional(),
    locales: z.record(z.string().regex(/^[a-zA-Z]{2,3}(?:-[a-zA-Z0-9]{2,8})*$/, 'not a language'), filePath).optional(),
    manual: z
      .strictObject({
        items: few(z.strictObject({ name: words(80), description: words(500), dir: filePath.optional() }), 64),
      })
      .optional(),
    recommendations: few(z.strictObject({ title: words(80), prompt: words(2000) }), 12).optional(),
    setup: z.strictObject({ requires: few(z.strictObject({ anyOf: few(requirement).min(1) })) }).optional(),
    marnu: z
      .strictObject({
        media: few(z.enum(GHOST_JOBS.media)).optional(),
        image: few(z.enum(GHOST_JOBS.image)).optional(),
        video: few(z.enum(GHOST_JOBS.video)).optional(),
        text: few(z.enum(GHOST_JOBS.text)).optional(),
      })
      .optional(),
    agent: z
      .strictObject({
        background: z.boolean().optional(),
        errand: z.boolean().optional(),
        schedule: z.boolean().optional(),
        tasks: z.boolean().optional(),
      })
      .optional(),
    node: node.optional(),
    tools: few(tool, 128)
      .refine((tools) => distinct(tools, ({ name }) => name), 'two tools with one name')
      .optional(),
    subscribe: z
      .strictObject({ hooks: few(z.enum(GHOST_HOOKS)).optional(), topics: few(z.enum(GHOST_TOPICS)).optional() })
      .optional(),
    card: z.strictObject({ externalLinks: z.boolean().optional() }).optional(),
    network: network.optional(),
    preview: z.strictObject({ hosts }).optional(),
    skill: z
      .strictObject({
        items: few(z.strictObject({ dir: filePath, name: words(64), description: words(1024) })).refine(
          (items) => distinct(items, ({ dir }) => dir),
          'two skills in one folder',
        ),
      })
      .optional(),
    notify: z.boolean().optional(),
    badge: z.boolean().optional(),
    confirm: z.boolean().optional(),
    fs: z.boolean().optional(),
    library: z.boolean().optional(),
    workspace: z.boolean().optional(),
  })
  .refine(({ setup, ...declared }) => !setup || findUnknownRequirement(setup, declared) === undefined, {
    path: ['setup'],
    message: 'names a secret or connection that is declared nowhere',
  }) satisfies z.ZodType<GhostManifest>

/**
 * Returns the first requirement without a declaration, or undefined if there is none; the schema
 * only asks which of the two it is.
 */
function findUnknownRequirement(
  { requires }: NonNullable<GhostManifest['setup']>,
  { network, node }: Pick<GhostManifest, 'network' | 'node'>,
) {
  // A secret counts as declared if either the network part or a node binding has its key. A
  // missing part adds nothing, so with neither, any required secret is unknown.
  const declared = {
    secret: [...(network?.secrets ?? []), ...(node?.secretBindings ?? [])],
    connection: network?.connections ?? [],
  }
  // Alternatives don't excuse one another: in an `anyOf` of two, both must be declared, though one
  // is enough to name the group. `kv` is ruled out first, as `declared` has no list for it.
  return requires
    .flatMap(({ anyOf }) => anyOf)
    .find(({ kind, key }) => kind !== 'kv' && !declared[kind].some((one) => one.key === key))
}
