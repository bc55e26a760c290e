/**
 * Writes files below folders that it holds open, so that nothing on the way can become a link meanwhile. It reads a
 * request a line and answers each with one.
 */
export const PINNED_HELPER_PROGRAM = `import sys
sys.path[:] = [entry for entry in sys.path if entry]
import base64, errno, json, os, uuid

class Refused(Exception):
    def __init__(self, code, message):
        super().__init__(message)
        self.code = code

def identity(status):
    return {"dev": str(status.st_dev), "ino": str(status.st_ino)}

def assert_same(status, dev, ino, what):
    if dev is not None and identity(status) != {"dev": dev, "ino": ino}:
        raise Refused("path-mismatch", what + " changed during write")

def open_folder(name, parent=None):
    try:
        return os.open(name, os.O_RDONLY | os.O_DIRECTORY | os.O_NOFOLLOW, dir_fd=parent)
    except FileNotFoundError:
        raise
    except OSError as error:
        # A link, or no folder at all.
        if error.errno in (errno.ELOOP, errno.ENOTDIR, errno.EMLINK):
            raise Refused("not-file", "directory component must be a directory")
        raise

def open_parent(root, payload):
    folder = open_folder(root)
    try:
        assert_same(os.fstat(folder), payload.get("rootDev"), payload.get("rootIno"), "root")
        for name in payload["relativeParentPath"].split("/"):
            if name in ("", "."):
                continue
            if name == "..":
                raise Refused("invalid-path", "relative path must not contain '..'")
            try:
                below = open_folder(name, folder)
            except FileNotFoundError:
                if not payload.get("mkdir"):
                    raise Refused("not-found", "directory not found")
                try:
                    os.mkdir(name, dir_fd=folder)
                except FileExistsError:
                    pass
                below = open_folder(name, folder)
            os.close(folder)
            folder = below
        return folder
    except BaseException:
        os.close(folder)
        raise

def put(root, payload, pieces):
    limit, name = payload["maxBytes"], payload["basename"]
    folder = open_parent(root, payload)
    temporary = name[:50] + "." + str(uuid.uuid4()) + ".tmp"
    try:
        file = os.open(temporary, os.O_WRONLY | os.O_CREAT | os.O_EXCL | os.O_NOFOLLOW, 0o600, dir_fd=folder)
        try:
            size = 0
            for piece in pieces:
                size += len(piece)
                if 0 <= limit < size:
                    raise Refused("too-large", "file exceeds limit of %d bytes (got %d)" % (limit, size))
                left = memoryview(piece)
                while left:
                    left = left[os.write(file, left):]
            os.fchmod(file, payload.get("mode") or 0o600)
            written = identity(os.fstat(file))
        finally:
            os.close(file)
        if payload.get("overwrite", True):
            os.replace(temporary, name, src_dir_fd=folder, dst_dir_fd=folder)
        else:
            try:
                os.link(temporary, name, src_dir_fd=folder, dst_dir_fd=folder)
            except FileExistsError:
                raise Refused("already-exists", "file already exists")
            os.unlink(temporary, dir_fd=folder)
        return written
    except BaseException:
        try:
            os.unlink(temporary, dir_fd=folder)
        except OSError:
            pass
        raise
    finally:
        os.close(folder)

def write(root, payload):
    return put(root, payload, [base64.b64decode(payload["base64"])])

def copy(root, payload):
    source = os.open(payload["sourcePath"], os.O_RDONLY | os.O_NOFOLLOW)
    try:
        assert_same(os.fstat(source), payload.get("sourceDev"), payload.get("sourceIno"), "source")
        return put(root, payload, iter(lambda: os.read(source, 1 << 20), b""))
    finally:
        os.close(source)

for line in sys.stdin:
    request = json.loads(line)
    answer = {"id": request["id"]}
    try:
        if os.open not in os.supports_dir_fd:
            raise Refused("helper-unavailable", "Python helper is unavailable")
        run = {"write": write, "copy": copy}[request["operation"]]
        answer.update(ok=True, result=run(request["rootPath"], request["payload"]))
    except Refused as error:
        answer.update(ok=False, error={"code": error.code, "message": str(error)})
    except Exception as error:
        answer.update(ok=False, error={"code": "helper-failed", "message": str(error) or type(error).__name__})
    print(json.dumps(answer), flush=True)
`
