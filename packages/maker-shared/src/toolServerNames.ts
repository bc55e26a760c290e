/** It becomes a part of the names of its tools, between two double underscores. Those of the app begin with "marnu_". */
export const isToolServerName = (name: string): boolean =>
  /^[A-Za-z0-9_-]{1,40}$/.test(name) && !name.includes('__') && !/^marnu_/i.test(name)
