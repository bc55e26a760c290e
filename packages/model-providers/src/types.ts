export * from '@marnu/maker-shared/modelCatalog'
