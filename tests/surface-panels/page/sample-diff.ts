/** Captions in a second language, and a picture that was made anew. */
export const SAMPLE_DIFF = `diff --git a/site/portfolio/lisbon/captions.yml b/site/portfolio/lisbon/captions.yml
--- a/site/portfolio/lisbon/captions.yml
+++ b/site/portfolio/lisbon/captions.yml
@@ -1,20 +1,29 @@
-languages: [sv]
+languages: [sv, en]
 title:
   sv: Lissabon, uppifrån
+  en: Lisbon, from above
 photos:
   - file: lisbon-01.jpg
     sv: Morgon på trappan upp till Graça
+    en: Morning on the steps up to Graça
   - file: lisbon-02.jpg
     sv: Tvätt och apelsinträd i Alfama
+    en: Laundry and orange trees in Alfama
   - file: lisbon-03.jpg
     sv: Spårvagn 28 väntar på en hund
+    en: Tram 28 waits for a dog
   - file: lisbon-04.jpg
     sv: Kakel, lagat med kärlek
+    en: Tiles, mended with love
   - file: lisbon-05.jpg
     sv: Takterrassen efter regnet
+    en: The roof terrace after the rain
   - file: lisbon-06.jpg
     sv: Fiskhandlaren räknar sardiner
+    en: The fishmonger counts sardines
   - file: lisbon-07.jpg
     sv: Två stolar med utsikt
+    en: Two chairs with a view
   - file: lisbon-08.jpg
     sv: Färjan till Cacilhas
+    en: The ferry to Cacilhas
diff --git a/site/portfolio/lisbon/index.html b/site/portfolio/lisbon/index.html
--- a/site/portfolio/lisbon/index.html
+++ b/site/portfolio/lisbon/index.html
@@ -18,6 +18,7 @@
 <figure>
   <img src="{{ photo.file }}">
-  <figcaption>{{ photo.sv }}</figcaption>
+  <figcaption lang="sv">{{ photo.sv }}</figcaption>
+  <figcaption lang="en">{{ photo.en }}</figcaption>
 </figure>
 
 <nav>
diff --git a/site/portfolio/lisbon/lisbon-08.jpg b/site/portfolio/lisbon/lisbon-08.jpg
Binary files a/site/portfolio/lisbon/lisbon-08.jpg and b/site/portfolio/lisbon/lisbon-08.jpg differ
`
