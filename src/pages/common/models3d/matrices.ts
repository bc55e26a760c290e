/** Four columns of four numbers. */
export type Matrix = readonly number[]

export const IDENTITY: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]

const at = (matrix: Matrix, place: number) => matrix[place] ?? 0

/**
 * The result applies `b` first and `a` after it, so the outer part of a model belongs on the left.
 */
export function multiply(a: Matrix, b: Matrix): Matrix {
  return IDENTITY.map((_, place) => {
    // Place 13 is row 1 of the column that begins at 12: it sums a[1] * b[12], a[5] * b[13], a[9]
    // * b[14] and a[13] * b[15].
    const row = place % 4
    const column = place - row
    return [0, 1, 2, 3].reduce((sum, step) => sum + at(a, row + 4 * step) * at(b, column + step), 0)
  })
}

/** Of a turn as a quaternion, after a scaling and before a move. */
export function compose([x = 0, y = 0, z = 0, w = 1]: Matrix, scale: Matrix, move: Matrix): Matrix {
  const [sx = 1, sy = 1, sz = 1] = scale
  const [mx = 0, my = 0, mz = 0] = move
  return [
    ...[(1 - 2 * (y * y + z * z)) * sx, 2 * (x * y + z * w) * sx, 2 * (x * z - y * w) * sx, 0],
    ...[2 * (x * y - z * w) * sy, (1 - 2 * (x * x + z * z)) * sy, 2 * (y * z + x * w) * sy, 0],
    ...[2 * (x * z + y * w) * sz, 2 * (y * z - x * w) * sz, (1 - 2 * (x * x + y * y)) * sz, 0],
    ...[mx, my, mz, 1],
  ]
}

/**
 * The bottom row is left out, so a matrix with perspective in it would lose that.
 */
export function movePoint(matrix: Matrix, x: number, y: number, z: number): readonly [number, number, number] {
  const along = (row: number) =>
    at(matrix, row) * x + at(matrix, row + 4) * y + at(matrix, row + 8) * z + at(matrix, row + 12)
  return [along(0), along(1), along(2)]
}

/** Turned about the upright axis, then tilted, both in radians. */
export function turned(about: number, tilt: number): Matrix {
  // With both angles zero this is the identity. A quarter turn about carries (0, 0, 1), the side
  // near the eye, to (1, 0, 0) on the right.
  const [ca, sa, ct, st] = [Math.cos(about), Math.sin(about), Math.cos(tilt), Math.sin(tilt)]
  return [ca, sa * st, -sa * ct, 0, 0, ct, st, 0, sa, -ca * st, ca * ct, 0, 0, 0, 0, 1]
}
