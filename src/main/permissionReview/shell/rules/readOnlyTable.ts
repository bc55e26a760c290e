/**
 * Programs that only read: what their operands are, and their options that neither write, run nor read anything else.
 *
 * The operands are files whose content is shown, names of which something is told, or mere text; behind them stands how
 * many there may be, where one more would be written or set. An asterisk marks programs without other options: for them it
 * doesn't matter that a file may be called like one.
 */
export const READ_ONLY_PROGRAMS = `
cat       files *  AbeEnstTuv --number --number-nonblank --show-all --show-ends --show-tabs --squeeze-blank
head      files *  qvz0123456789 nc: --lines= --bytes= --quiet --silent --verbose
tail      files *  qvzfFr0123456789 ncs: --lines= --bytes= --follow[=] --quiet --silent --verbose
tac       files *  br s: --separator=
nl        files *  p bdfhilnsvw: --body-numbering= --number-width=
rev       files *  -
wc        names    clLmw --bytes --chars --lines --words --max-line-length
cut       files    nsz bcdf: --bytes= --characters= --delimiter= --fields= --complement --only-delimited --output-delimiter=
paste     files    sz d: --delimiters= --serial
comm      files    123z --check-order --nocheck-order --total --output-delimiter=
diff      files    abBcdeiNpqstuwyZ UCIW: --unified= --context= --brief --report-identical-files --side-by-side --color[=] --ignore-all-space --ignore-blank-lines --strip-trailing-cr --label= --width=
cmp       files    bls in: --silent --quiet --print-bytes
sort      files    bdfghiMnRrsuVzcCm ktS: --key= --field-separator= --unique --reverse --numeric-sort --human-numeric-sort --version-sort --stable --ignore-case --check[=]
uniq      files..1 cdDiuz fsw: --count --repeated --unique --ignore-case --skip-fields= --skip-chars=
fold      files    bs w: --width= --spaces
fmt       files    csu w: --width=
expand    files    i t: --tabs= --initial
unexpand  files    a t: --tabs= --all
column    files    tx scoN: --table --separator= --output-separator=
od        files    abcdfilosvx AjNStw: --address-radix= --format= --read-bytes= --skip-bytes= --width[=]
xxd       files..1 abEipu cglso:
hexdump   files    bcCdovx ens: --canonical
strings   files    afo nte: --all --bytes= --radix=
base64    files..1 diD w: --decode --wrap= --ignore-garbage
md5sum    files    bt --tag --binary --text
sha1sum   files    bt --tag --binary --text
sha256sum files    bt --tag --binary --text
sha512sum files    bt --tag --binary --text
shasum    files    bt a: --algorithm=
cksum     files    -
ls        names *  aAbBcCdfFgGhHikLlmnNopqQrRsStTuUvwxXZ01@ I: --all --almost-all --color[=] --human-readable --recursive --reverse --sort= --time= --time-style= --full-time --group-directories-first --ignore= --directory --size --classify[=] --inode --si
stat      names *  Lfntxs c: --format= --printf= --dereference --file-system --terse
basename  names *  az s: --multiple --suffix= --zero
dirname   names *  z --zero
realpath  names *  eLmPqsz --canonicalize-existing --canonicalize-missing --relative-to= --relative-base= --no-symlinks --quiet
readlink  names *  efmnqsvz --canonicalize --canonicalize-existing --canonicalize-missing --no-newline
which     names *  as --all
type      names *  afpPt
whereis   names *  bmsu
command   names *  vV
cd        names *  eLP@
pushd     names *  n
popd      names *  n
file      names    bhiIkLNprsvz0 eP: --brief --mime --mime-type --mime-encoding --dereference
du        names    abcDhHkLlmsSx0 dBt: --all --apparent-size --human-readable --summarize --total --max-depth= --exclude= --block-size= --threshold= --one-file-system
df        names    aghHiklmPTx tB: --human-readable --inodes --local --type= --output[=] --total
tree      names    adfilpsugDFNQqrtUvcxhCASnJX LPI: --du --dirsfirst --filesfirst --noreport --gitignore --prune --sort= --filelimit= --matchdirs --si
echo      text  *  neE
true      text  *  -
false     text  *  -
:         text  *  -
seq       text     w fs: --format= --separator= --equal-width
sleep     text  *  -
tr        text     cCdst --complement --delete --squeeze-repeats --truncate-set1
expr      text  *  -
pwd       text..0  LP
whoami    text..0  -
id        text..1  agGnruz --user --group --groups --name --real
groups    text..1  -
hostname  text..0  sfdiIA
uname     text..0  asnrvmpio --all --kernel-name --kernel-release --machine --operating-system
arch      text..0  -
nproc     text..0  --all --ignore=
uptime    text..0  ps
tty       text..0  s
jobs      text..0  lnprs
locale    text..0  a
sw_vers   text..0  --productName --productVersion --buildVersion
free      text..0  bkmghtwl --human --mega --giga --total
set       text..0  efuvx o:
`
