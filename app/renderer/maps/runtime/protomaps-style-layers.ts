import { layers, namedFlavor } from '@protomaps/basemaps';

/** The name of the source that all layers draw. */
export const SOURCE = 'protomaps';

const layersOf = (theme: 'light' | 'dark') => ({
  base: layers(SOURCE, namedFlavor(theme)),
  labels: layers(SOURCE, namedFlavor(theme), { labelsOnly: true, lang: 'en' }),
});

export const QelProtomapsStyles = { light: layersOf('light'), dark: layersOf('dark') };
