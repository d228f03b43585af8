/** What could run a script, leave the page, or call somebody. None may do anything, drawn or pressed. */
export const ATTACKS: Record<string, string> = {
  'a script': '<script>hacked = 1</script>',
  'an image that fails': 'a <img src=x onerror="hacked = 1"> b',
  'a drawing with a handler': '<svg onload="hacked = 1"><script>hacked = 1</script></svg>',
  'a frame':
    '<iframe src="javascript:parent.hacked = 1"></iframe>\n\n<iframe srcdoc="<script>parent.hacked = 1</script>">',
  'styles and loads':
    '<link rel=stylesheet href="https://evil.example/a.css"><style>@import "https://evil.example/b.css"</style>',
  'a form': '<form action="https://evil.example"><button autofocus onfocus="hacked = 1">Go</button></form>',
  'another base': '<base href="https://evil.example/"> [a](b)',
  'a whole document': '<html><body onload="hacked = 1"><img src="https://evil.example/a.png"></body></html>',
  'broken tags': '<<b>img src=x onerror=hacked=1//<\n\n<img/src="x"/onerror=hacked=1>',
  'links that are scripts':
    '[a](javascript:hacked=1) [b](JaVaScRiPt:hacked=1) [c](java&#10;script:hacked=1) [d](&#106;avascript:hacked=1) <javascript:hacked=1>',
  'links that are documents':
    '[a](data:text/html,<script>opener.hacked=1</script>) [b](vbscript:hacked) [c](blob:https://a/b)',
  'links without a scheme': '[a](//evil.example) [b](/\\\\evil.example) [c](\\\\\\\\evil.example\\\\share)',
  'links that hide where they lead':
    '[a](https://bank.example@evil.example) https://bank.example@evil.example `https://u:p@evil.example` [b](https://a.example%5c@evil.example)',
  'references that are scripts': '[a][x] ![b][x]\n\n[x]: javascript:hacked=1 "onmouseover=hacked=1"',
  'images that are scripts': '![a](javascript:hacked=1) ![b](data:text/html,<script>hacked=1</script>)',
  'text that ends an attribute': '[a](x "\\" onmouseover=hacked=1 \\"") ![" onerror="hacked=1](x)',
  'the name of a language': '```"><img src=x onerror=hacked=1>\na\n```\n\n```html\n<img src=x onerror=hacked=1>\n```',
  formulas:
    '$\\href{javascript:hacked=1}{x}$ $\\includegraphics{https://evil.example/a.png}$ $\\htmlData{onclick=hacked=1}{x}$ $\\rule{9999em}{9999em}$',
  'the label of a diagram':
    '```mermaid\nflowchart LR\nA["<img src=x onerror=hacked=1>"] --> B["<script>hacked=1</script>"]\n```',
  'links of a diagram':
    '```mermaid\nflowchart LR\nA --> B --> C\nclick A href "javascript:hacked=1"\nclick B href "https://evil.example" _blank\nclick C call hacked()\n```',
  'images of a diagram':
    '```mermaid\nflowchart LR\nA@{ img: "https://evil.example/a.png", label: "a", w: 60, h: 60 }\n```',
  'settings of a diagram':
    '```mermaid\n%%{init: {"securityLevel": "loose", "themeCSS": "*{background:url(https://evil.example/a.png)}"}}%%\nflowchart LR\nA --> B\n```',
  'colours of a diagram': '```mermaid\nflowchart LR\nA --> B\nstyle A fill:url(https://evil.example/a.svg#b)\n```',
  'pictures in the labels of a diagram':
    '```mermaid\nflowchart LR\nA["<img src=\'https://evil.example/a.png\'>"] --> B["`![b](https://evil.example/b.png)`"]\n```',
  'the icon of somebody in a diagram':
    '```mermaid\nsequenceDiagram\nparticipant A\nproperties A: {"icon":"https://evil.example/a.png"}\nA->>A: b\n```',
  'pictures of the web':
    '![a](https://key.evil.example/a.png) [![b](HTTPS://evil.example/b.png "c")](d) ![e](//evil.example/e.png) ![f][g]\n\n[g]: https://evil.example/g.png',
  'names of the page’s own things': '<div id="app"></div> <a name="markdown"></a> [^x]\n\n[^x]: y',
}
