/** Packages of the workspace become part of a bundle; installed ones are loaded from node_modules. */
export const installedPackages = {
  name: 'installed-packages',
  setup(build) {
    build.onResolve({ filter: /^[^./]/ }, ({ path: name, kind }) =>
      kind === 'entry-point' || name.startsWith('@marnu/') ? undefined : { path: name, external: true },
    )
  },
}

/** How everything that runs in Node is bundled. */
export const forNode = {
  bundle: true,
  platform: 'node',
  format: 'esm',
  target: 'node20.19',
  sourcemap: true,
  logLevel: 'warning',
  plugins: [installedPackages],
}
