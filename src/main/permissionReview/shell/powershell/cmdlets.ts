/**
 * Sorts what a PowerShell script can call: lists of cmdlets that read files, only tell something
 * or write, the parameters accepted beside them, and text patterns that need the user. A written
 * name goes through `cmdletName` first, which drops the module and resolves aliases; only its
 * result can be looked up in the sets and the map, whose entries are in lower case. Short names
 * that the alias table lacks, such as `rm`, `cp` or `tee`, come back as they are, so `WRITES`
 * lists them in that form.
 */
const names = (text: string) => new Set(text.split(' '))

/**
 * The text is cut at blanks into pairs and each pair at its equals sign, so `?=where-object` gives
 * the key `?`. Each piece of the text but the last has to end with a blank, or its last pair would
 * run into the first one of the next piece.
 */
const ALIASES: Readonly<Record<string, string>> = Object.fromEntries(
  (
    'gc=get-content cat=get-content type=get-content gci=get-childitem dir=get-childitem sls=select-string gl=get-location sl=set-location ' +
    'chdir=set-location select=select-object where=where-object ?=where-object measure=measure-object ft=format-table ' +
    'fl=format-list fw=format-wide gi=get-item gp=get-itemproperty gcm=get-command gps=get-process gsv=get-service ' +
    'write=write-output group=group-object compare=compare-object rvpa=resolve-path gm=get-member oh=out-host ' +
    'sc=set-content ac=add-content ni=new-item md=new-item ri=remove-item del=remove-item erase=remove-item rd=remove-item ' +
    'cpi=copy-item copy=copy-item mi=move-item move=move-item rni=rename-item ren=rename-item clc=clear-content ' +
    'si=set-item sp=set-itemproperty clp=clear-itemproperty rp=remove-itemproperty epcsv=export-csv ' +
    'iex=invoke-expression %=foreach-object foreach=foreach-object icm=invoke-command saps=start-process start=start-process'
  )
    .split(' ')
    .map((pair) => pair.split('=')),
)

/**
 * Brings the spellings of one cmdlet together: `Microsoft.PowerShell.Management\GC` becomes `gc`
 * and then `get-content`. A name without an alias comes back in lower case, and an empty text
 * stays empty.
 */
export const cmdletName = (text: string): string => {
  // Lower case has to come first, because the pattern for the module and the keys of the table
  // know no capitals.
  const name = text.toLowerCase().replace(/^microsoft\.powershell\.\w+\\/, '')
  // The table is an ordinary object, so a command named `constructor` would find an inherited
  // function here if own keys weren't asked for.
  return Object.hasOwn(ALIASES, name) ? (ALIASES[name] ?? name) : name
}

/** Cmdlets that show what stands in files. */
export const READS_FILES = names('get-content select-string import-csv get-filehash format-hex')

/** Cmdlets that only tell something, or shape what others tell. */
export const TELLS = names(
  'get-childitem get-item get-itemproperty get-location set-location get-command get-process get-service get-date get-host ' +
    'get-member get-module test-path resolve-path split-path join-path convert-path write-output write-host out-string out-host ' +
    'out-null out-default select-object where-object sort-object group-object measure-object compare-object format-table ' +
    'format-list format-wide convertto-json convertfrom-json convertto-csv convertfrom-csv get-unique get-culture get-uptime',
)

/** Of their parameters, those that neither write nor run anything. Any beginning of a name stands for it. */
export const HARMLESS_PARAMETERS = (
  '-path -literalpath -filter -include -exclude -recurse -depth -force -name -file -directory -hidden -readonly -system -first ' +
  '-last -skip -index -property -expandproperty -excludeproperty -pattern -simplematch -casesensitive -context -list -notmatch ' +
  '-allmatches -quiet -raw -totalcount -tail -encoding -unique -descending -ascending -line -word -character -sum -average ' +
  '-maximum -minimum -format -uformat -autosize -wrap -groupby -hidetableheaders -width -stream -compress -delimiter -header ' +
  '-algorithm -pathtype -isvalid -parent -leaf -leafbase -extension -childpath -additionalchildpath -resolve -relative -id ' +
  '-commandtype -syntax -all -erroraction -inputobject -object -nonewline -separator -foregroundcolor -backgroundcolor ' +
  '-referenceobject -differenceobject -includeequal -eq -ne -gt -ge -lt -le -like -notlike -match -value -noelement -asarray'
).split(' ')

/** Where the cmdlets that write have their targets: in all paths, or in the last one. */
export const WRITES: ReadonlyMap<string, 'all' | 'last'> = new Map([
  ...'set-content add-content clear-content out-file tee-object new-item remove-item move-item rename-item set-item clear-item set-itemproperty new-itemproperty remove-itemproperty clear-itemproperty export-csv export-clixml rm rmdir mkdir mv tee'
    .split(' ')
    .map((name): [string, 'all'] => [name, 'all']),
  ...'copy-item cp expand-archive compress-archive new-psdrive'
    .split(' ')
    .map((name): [string, 'last'] => [name, 'last']),
])

/** What always needs the user, wherever it stands in a script. */
export const POWERSHELL_DANGER_PATTERNS: readonly RegExp[] = [
  /\b(?:invoke-expression|iex)\b|\bscriptblock\]::create/i,
  /frombase64string|downloadstring|downloadfile|downloaddata|reflection\.assembly|add-type\b/i,
  /-verb\s+['"]?runas|set-executionpolicy|(?:add|set)-mppreference/i,
  /\b(?:format-volume|clear-disk|initialize-disk|remove-partition|stop-computer|restart-computer|vssadmin|bcdedit|diskpart)\b/i,
  /\b(?:register-scheduledtask|schtasks|new-service|set-service|sc\.exe)\b|\breg(?:\.exe)?\s+(?:add|delete|import)\b/i,
  /\b(?:get-credential|convertfrom-securestring|get-secret|export-pfxcertificate|cmdkey|get-storedcredential)\b/i,
  /\$profile\b[^\n;|]*|>\s*\$profile\b/i,
  /\b(?:get-childitem|gci|dir|ls|get-item|gi)\s+(?:-\w+\s+){0,8}['"]?env:/i,
]
