export * from '@marnu/maker-shared/visibleText'
