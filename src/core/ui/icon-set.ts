/** The open icon set's glyphs that the program shows. Only these are bundled: to use another, add its name. */
const files = import.meta.glob<string>(
  [
    './{activity,arrow-down,arrow-up,audio-lines,audio-waveform,bandage,bookmark,bookmark-plus,brush}.svg',
    './{chart-column,chart-spline,check,chevron-down,chevron-left,chevron-right,chevron-up,chevrons-left}.svg',
    './{chevrons-right,circle,circle-alert,circle-help,clipboard,clipboard-paste,clock,cloud,copy}.svg',
    './{corner-down-right,crop,download,ear,ellipsis,ellipsis-vertical,eye,eye-off,fast-forward}.svg',
    './{file-audio,file-music,file-plus,film,flag,folder,folder-open,folder-plus,gauge,grip-vertical}.svg',
    './{hard-drive,headphones,history,info,keyboard,lasso,layers,layout-grid,link,list-filter,list-music}.svg',
    './{list-plus,lock,log-in,log-out,magnet,maximize-2,menu,mic,minimize-2,minus,monitor,monitor-play}.svg',
    './{moon,move,move-horizontal,music,panel-bottom,panel-left,panel-right,pause,pencil,pin,play,plus}.svg',
    './{power,redo-2,refresh-cw,repeat,rewind,rotate-ccw,save,scissors,search,settings,skip-back}.svg',
    './{skip-forward,slice,sliders-horizontal,sliders-vertical,sparkles,square,square-dashed,star,sun}.svg',
    './{text-cursor,trash-2,triangle-alert,undo-2,unlock,upload,user,video-off,volume-2,volume-x}.svg',
    './{wand-sparkles,waves,x,zoom-in,zoom-out}.svg',
  ],
  { base: '/node_modules/lucide-static/icons', query: '?raw', import: 'default', eager: true },
);

/** A glyph's shapes as SVG markup, or nothing when the program has no such glyph. */
export function findSetGlyph(name: string): string | undefined {
  return /<svg[^>]*>(.*)<\/svg>/s.exec(files[`./${name}.svg`])?.[1];
}
