/*
 * Prepares a kept skill for publication and then sends it to the hub. Both steps read the folder
 * afresh, leave out files that may hold secrets, and look up what the user already has there by
 * that name. The first step answers a fingerprint of the files, and the second refuses to go on
 * unless the files still have it, so nothing goes out that the user hasn't been shown. Versions
 * are compared by semver where both sides are valid.
 */
import {
  HUB_VISIBILITIES,
  type HubSkill,
  type PublishRequest,
  type SkillPublication,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { textOf } from '@marnu/maker-shared/records'
import { gt, inc, valid } from 'semver'
import { requireEnum, requireObject, requireString } from '../../foundation/arguments'
import { detectSensitivePath } from '../../foundation/sensitivePaths'
import { zip } from '../../foundation/zip'
import type { KeptSkills } from '../kept'
import { isSkillFile, parseSkill, previewOf, withDraft } from '../package'
import { SkillError } from '../refusal'
import { fingerprintOf, readFiles, type SkillFile } from '../skillFiles'
import { type HubOrigin, isSameHub } from '../skillRecords'
import type { HubCatalogue } from './catalogue'
import { holdsSecret } from './secrets'

/**
 * Counted after duplicates are removed: 60 entries with 50 different ones still pass.
 */
const MAX_CHOSEN = 50
const MAX_TEXT = 10_000

/** Shows what would go out of a skill that the app keeps. */
export async function preparePublishing(kept: KeptSkills, hub: HubCatalogue, name: string): Promise<SkillPublication> {
  const { files, skill, leftOut } = await readKept(kept, name)
  const published = await findOwn(hub, name)
  const origin = kept.records.read(name)?.hub
  // The kept copy belongs to the published skill only if address and scope both agree; a mere
  // likeness of names isn't enough.
  const isFromHere = published && origin && isSameHub(origin, { address: hub.address, scope: published.scope })
  // The copy's own record can be ahead of what the hub lists. With 1.2.0 there and 1.3.0 in the
  // record, it is 1.3.0, and 1.3.1 is proposed next.
  const latest = isFromHere ? later(published.latestVersion, origin.version) : published?.latestVersion
  // Taken over all files, those left out included, so a change in one of these also counts as a
  // change.
  const seen = fingerprintOf(files)
  // The proposed version is a patch above the latest, or for a new skill the one in its own
  // fields. Where neither gives a valid version it is 1.0.0.
  return {
    ok: true,
    preview: previewOf({ ...skill, files: files.filter(({ path }) => !leftOut.includes(path)) }),
    leftOut,
    ...(published && { published }),
    difference: published
      ? compare(latest, isFromHere ? origin : undefined, kept.records.read(name)?.folderHash === seen)
      : 'new',
    nextVersion: (latest ? inc(latest, 'patch') : valid(textOf(skill.fields.version) ?? '')) ?? '1.0.0',
    seen,
  }
}

/** Publishes what was shown. Answers where the skill is now, and its files with the version in them. */
export async function publishSkill(kept: KeptSkills, hub: HubCatalogue, request: PublishRequest) {
  const { name, seen, version, displayName, description, changelog, visibility } = request
  const { files, skill, leftOut } = await readKept(kept, name)
  if (fingerprintOf(files) !== seen) throw new SkillError('changed-here')
  const [identity, former] = await Promise.all([hub.identity(), findOwn(hub, name)])
  // A first publication needs only a valid version. Later ones must also be above what the hub
  // lists: after 1.2.0, another 1.2.0 is refused and 1.2.1 passes.
  if (!valid(version) || (former && !isLater(version, former.latestVersion))) throw new SkillError('version')
  // Checked only the first time, because the visibility isn't sent with later versions.
  if (!former && !identity.visibilities.includes(visibility)) {
    throwIpcError(
      'INVALID_PARAMS',
      identity.isOrganization
        ? 'Organization skills only support public or organization visibility'
        : 'Personal skills only support public or private visibility',
    )
  }
  // The version is written into the files before they are zipped, so that the archive and the
  // files handed back agree on it.
  const stamped = withDraft({ files, fields: { ...skill.fields, version } }, { ...skill, name })
  // Files left out are missing from the archive only. They stay in the stamped list, which the
  // caller uses for the kept copy.
  const archive = await zip(
    stamped
      .filter(({ path }) => !leftOut.includes(path))
      .map(({ path, bytes, isExecutable }) => ({
        name: path,
        content: bytes,
        mode: isExecutable ? 0o100755 : 0o100644,
      })),
  )
  // The scope is the one that the hub answers, not one worked out from the visibility that was
  // asked for.
  const { scope } = await hub.publish(
    {
      ...{ name, version, displayName, description },
      ...(changelog && { changelog }),
      // Later these are changed at the hub itself.
      ...(!former && { tags: request.categories, visibility, visibleSlugs: departmentsFor(request) }),
    },
    archive,
  )
  return { origin: { address: hub.address, scope, version } satisfies HubOrigin, stamped }
}

/**
 * Checks form only. An empty version gets through here and is refused when publishing, where it
 * isn't valid semver.
 */
export function requirePublishRequest(value: unknown): PublishRequest {
  const { name, seen, version, displayName, description, changelog, categories, visibility, departments } =
    requireObject(value, 'publication')
  const text = (given: unknown, what: string) =>
    requireString(given, what, { allowEmpty: true, maxLength: MAX_TEXT }).trim()
  return {
    name: requireString(name, 'name'),
    seen: requireString(seen, 'seen'),
    version: text(version, 'version'),
    displayName: text(displayName, 'displayName'),
    description: text(description, 'description'),
    changelog: text(changelog, 'changelog'),
    categories: requireChosen(categories, 'categories'),
    visibility: requireEnum(visibility, HUB_VISIBILITIES, 'visibility'),
    departments: requireChosen(departments, 'departments'),
  }
}

function requireChosen(value: unknown, what: string): readonly string[] {
  // Anything but an array counts as nothing chosen, while an entry that isn't a string is an
  // error.
  const chosen = Array.isArray(value) ? [...new Set(value.map((one) => requireString(one, what)))] : []
  if (chosen.length > MAX_CHOSEN) throwIpcError('INVALID_PARAMS', `${what} are at most ${MAX_CHOSEN}`)
  return chosen
}

/**
 * Departments chosen before the user switched to another visibility are dropped here.
 */
const departmentsFor = ({ visibility, departments }: PublishRequest): readonly string[] =>
  visibility === 'DEPARTMENT_SCOPED' ? departments : []

async function readKept(kept: KeptSkills, name: string) {
  // Asked before the folder is read, so a name that isn't among the kept skills never becomes a
  // path.
  if (!(await kept.names()).includes(name)) throw new SkillError('gone')
  const files = await readFiles(kept.folderOf(name))
  const leftOut = files.filter(mayHoldSecrets).map(({ path }) => path)
  // Other suspicious files can be left out, but without its instructions there is no skill, so a
  // secret in these stops everything.
  const instructions = leftOut.find(isSkillFile)
  if (instructions) throw new SkillError('secret', instructions)
  return { files, skill: parseSkill(files, name), leftOut }
}

/** What the user has published by this name. */
async function findOwn(hub: HubCatalogue, name: string): Promise<HubSkill | undefined> {
  // Both scopes are asked, as the same name can be in each.
  const found = await hub.find([
    { name, scope: 'market' },
    { name, scope: 'team' },
  ])
  const own = found.find(({ isMine }) => isMine)
  // Somebody else's skill blocks the name only in the market; one in the team scope doesn't.
  if (!own && found.some(({ scope }) => scope === 'market')) throw new SkillError('taken')
  return own
}

/** Such a file never leaves. */
const mayHoldSecrets = ({ path, bytes }: SkillFile): boolean =>
  detectSensitivePath(path, { allowEnvTemplates: false, excludeCredentialConfigDirs: true }) !== undefined ||
  holdsSecret(bytes)

function compare(
  latest: string | undefined,
  origin: HubOrigin | undefined,
  isUnchanged: boolean,
): SkillPublication['difference'] {
  // The latest is the later of both versions, so if it equals the origin's, the hub lists nothing
  // newer than this copy. With 1.3.0 there and a copy from 1.2.0, the answer is 'elsewhere',
  // whether or not the files were edited.
  if (!origin || latest !== origin.version) return 'elsewhere'
  return isUnchanged ? 'same' : 'changed'
}

/**
 * On equal versions the first is given.
 */
const later = (one: string, other: string): string => (isLater(other, one) ? other : one)

/** What is no version by the rules counts as another one when it differs. */
export const isLater = (version: string, installed: string): boolean =>
  valid(version) && valid(installed) ? gt(version, installed) : version !== installed
